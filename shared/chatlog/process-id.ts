/** The id of the running process, or 0 in a web page, which has no such id. */
import { finiteNumber, recordOf } from '../outside-data.ts';

export function currentPid(): number {
  return finiteNumber(recordOf(Reflect.get(globalThis, 'process')).pid) ?? 0;
}
