/** What the viewers of a destination get. "due": nothing yet, but the app has only just begun to send. */
export type Reception = 'due' | 'in time' | 'late' | 'refused';

interface Served {
  readonly reception: Reception;
}

export const isDue = ({ reception }: Served): boolean => reception === 'due';
export const isTaken = ({ reception }: Served): boolean => reception === 'in time' || reception === 'late';
