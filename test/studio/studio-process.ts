/** An app that does nothing but run the studio, for the test that kills it. */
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

// Without a listener nothing would keep this process alive.
process.on('disconnect', () => process.exit());
const { world, inputs, serviceUrl } = JSON.parse(process.env.TEST_STUDIO ?? '') as Order;
await startStudio({ ...inputs, apiFetch: apiFetchTo(serviceUrl) }, { ...world, hangs: new HangRecovery() });
process.send?.('started');
