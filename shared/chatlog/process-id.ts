/** The id of the process that runs this; 0 where there is none, as in a page. */
import { finiteNumber, recordOf } from '../outside-data.ts';

export function currentPid(): number {
  return finiteNumber(recordOf(Reflect.get(globalThis, 'process')).pid) ?? 0;
}
