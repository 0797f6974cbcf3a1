/** What the viewers of a destination get, the best first. "due": nothing yet, but the app has only just begun to send. */
const RECEPTIONS = ['in time', 'late', 'due', 'refused'] as const;
export type Reception = (typeof RECEPTIONS)[number];

interface Served {
  readonly reception: Reception;
}

export const isDue = ({ reception }: Served): boolean => reception === 'due';
export const isTaken = ({ reception }: Served): boolean => reception === 'in time' || reception === 'late';

/** The destinations whose viewers get the best. If any viewers miss something, theirs do, too. */
export function bestOf<Kind extends Served>(served: readonly Kind[]): readonly Kind[] {
  const best = RECEPTIONS.find((reception) => served.some((one) => one.reception === reception));
  return served.filter(({ reception }) => reception === best);
}
