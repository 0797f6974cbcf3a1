/** Starts the studio in place of the app. A test kills this process, but not OBS, to simulate a crash of the app. */
import {
  startStudio,
  type StudioInputs,
  type LaunchWorld,
} from '../../desktop/main/managed-obs/launch/start-studio.ts';
import { HangRecovery } from '../../desktop/main/managed-obs/scene-build/hang-recovery.ts';
import { apiFetchTo } from '../support/api-fetch.ts';

interface Order {
  readonly world: LaunchWorld;
  readonly inputs: StudioInputs;
  readonly serviceUrl: string;
}

// The listener also keeps this process alive until the test ends.
process.on('disconnect', () => process.exit());
const { world, inputs, serviceUrl } = JSON.parse(process.env.TEST_STUDIO ?? '') as Order;
await startStudio({ ...inputs, apiFetch: apiFetchTo(serviceUrl) }, { ...world, hangs: new HangRecovery() });
process.send?.('started');
