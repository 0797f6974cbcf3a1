/** What the viewers of a destination get. "due": nothing yet, but the app has only just begun to send. */
export type Reception = 'due' | 'in time' | 'late' | 'refused';

export const isTaken = ({ reception }: { readonly reception: Reception }): boolean =>
  reception === 'in time' || reception === 'late';
