/** Makes all profiles of the streamer's OBS Studio or Streamlabs Desktop stream to the app on this PC. */
import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import { replaceFile } from '#platform/os/replace-file.ts';
import { errorText } from '#shared/error-text.ts';
import { asText, recordOf } from '#shared/outside-data.ts';
import { jsonInPlaceOf, readJson } from '../app/obs-files.ts';
import { refusal } from '../bridge/answers.ts';
import { keepOwnService } from './backups.ts';
import { listProfiles, obsProfilesDir, streamlabsProfilesDir } from './folders.ts';
import { leavePlatform } from './profile-ini.ts';
import { injectObsService, VESK_OBS_SERVICE_NAME } from './service-entry.ts';

export interface Ingest {
  readonly server: string;
  /** The same for all users of the app. */
  readonly key: string;
}

export function configureObs(ingest: Ingest) {
  let injectError: string | null = null;
  try {
    injectObsService(ingest.server);
  } catch (error) {
    injectError = errorText(error);
  }
  const injected = injectError === null;
  const service = injected ? { type: 'rtmp_common', name: VESK_OBS_SERVICE_NAME } : CUSTOM_SERVICE;
  return { ...configureProfiles('OBS Studio', obsProfilesDir(), ingest, service), injected, injectError };
}

export function configureStreamlabs(ingest: Ingest) {
  return configureProfiles('Streamlabs Desktop', streamlabsProfilesDir(), ingest, CUSTOM_SERVICE);
}

/** Called at each start of the app, because the ingest may have another port now. */
export function followIngest({ server, key }: Ingest): void {
  const withoutPort = (address: unknown) => asText(address).replace(/:\d+(?=\/)/, '');
  for (const profilesDir of [obsProfilesDir(), streamlabsProfilesDir()]) {
    for (const { profileDir, service, settings } of connectedProfiles(profilesDir, key)) {
      const isOurs = withoutPort(settings.server) === withoutPort(server);
      if (!isOurs || settings.server === server) continue;
      const path = join(profileDir, 'service.json');
      replaceFile(path, jsonInPlaceOf(path, { ...service, settings: { ...settings, server } }));
      console.log(`[main] the profile ${basename(profileDir)} publishes to ${server} now`);
    }
  }
}

/** Called whenever OBS has ended, because OBS then saves its link to a platform account again. */
export function leavePlatforms({ key }: Ingest): void {
  for (const { profileDir } of connectedProfiles(obsProfilesDir(), key)) leavePlatform(profileDir);
}

/** Profiles that stream with the app's key, perhaps to the app on another PC. */
function connectedProfiles(profilesDir: string, key: string) {
  return listProfiles(profilesDir).flatMap((profile) => {
    const profileDir = join(profilesDir, profile);
    const service = recordOf(readJson(join(profileDir, 'service.json')));
    const settings = recordOf(service.settings);
    return settings.key === key ? [{ profileDir, service, settings }] : [];
  });
}

const CUSTOM_SERVICE = { type: 'rtmp_custom', name: 'rtmp_custom' };

function configureProfiles(
  softwareName: string,
  profilesDir: string,
  { server, key }: Ingest,
  { type, name }: typeof CUSTOM_SERVICE,
) {
  if (!existsSync(profilesDir)) return refusal(`${softwareName} config not found at ${profilesDir}`);
  const profiles = listProfiles(profilesDir);
  if (profiles.length === 0) {
    return refusal(`No ${softwareName} profiles yet — open the app once to create one, then try again.`);
  }
  const patched: string[] = [];
  const failed: { profile: string; error: string }[] = [];
  for (const profile of profiles) {
    try {
      const path = join(profilesDir, profile, 'service.json');
      keepOwnService(path, key);
      replaceFile(path, jsonInPlaceOf(path, { settings: { bwtest: false, key, server, service: name }, type }));
      leavePlatform(join(profilesDir, profile));
      patched.push(profile);
    } catch (error) {
      failed.push({ profile, error: errorText(error) });
    }
  }
  const result = { patched, failed, softwareName };
  return patched.length > 0 ? { ok: true as const, ...result } : { ...refusal(failed[0]?.error ?? ''), ...result };
}
