/** The streamer's own OBS Studio and Streamlabs Desktop: pointed at the local ingest, checked, watched, read for import. */
import type { Config } from '#platform/os/config.ts';
import type { BridgeHandlers } from '#protocol/bridge.ts';
import { answering } from '../bridge/answers.ts';
import { applyObsOutput, checkObs } from './apply-output.ts';
import { rollbackObs } from './backups.ts';
import { configureObs, configureStreamlabs } from './configure.ts';
import { detect } from './folders.ts';
import { importHandlers, type ImportHandlers, type ImportWorld } from './import-handlers.ts';
import { createOwnObsProcess, type OwnObsProcess } from './running.ts';
import { reinjectObsServiceIfMissing } from './service-entry.ts';

export interface OwnObsWorld extends ImportWorld {
  readonly config: Pick<Config, 'rtmpListenHost' | 'rtmpListenPort' | 'rtmpAppPath' | 'rtmpStreamKey'>;
  /** An OBS that runs from one of these is the app's own. */
  readonly appFolders: readonly string[];
}

type SoftwareHandlers = Pick<BridgeHandlers, Extract<keyof BridgeHandlers, `streamingSoftware.${string}`>>;

export interface OwnObs extends Pick<OwnObsProcess, 'startUserObsWatch' | 'isUserObsRunning'> {
  readonly handlers: SoftwareHandlers & ImportHandlers;
  /** For each start of the app: OBS loses our entry in its list of services when it updates the list. */
  readonly reinjectService: () => void;
}

export function createOwnObs({ config, appFolders, ...importWorld }: OwnObsWorld): OwnObs {
  const server = `rtmp://${config.rtmpListenHost}:${config.rtmpListenPort}/${config.rtmpAppPath}`;
  const ingest = { server, key: config.rtmpStreamKey };
  const { startUserObsWatch, isUserObsRunning, restartUserObs } = createOwnObsProcess(appFolders);
  return {
    startUserObsWatch,
    isUserObsRunning,
    reinjectService() {
      if (!reinjectObsServiceIfMissing(server)) return;
      console.log('[main] re-injected Vesk.Stream entry into OBS services.json');
    },
    handlers: {
      ...importHandlers(importWorld),
      'streamingSoftware.detect': detect,
      'streamingSoftware.configureObs': () => configureObs(ingest),
      'streamingSoftware.configureStreamlabs': () => configureStreamlabs(ingest),
      'streamingSoftware.checkObs': answering((canvas) => checkObs(server, canvas)),
      'streamingSoftware.applyObsOutput': answering((canvas) => applyObsOutput(canvas)),
      'streamingSoftware.rollbackObs': answering(() => rollbackObs(ingest.key)),
      'streamingSoftware.obsRunning': () => ({ running: isUserObsRunning() }),
      'streamingSoftware.restartObs': answering(restartUserObs),
    },
  };
}
