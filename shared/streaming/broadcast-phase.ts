/** How far the broadcast of this PC is. Only the media process decides it, and all others read it from the status. */

export type BroadcastPhase =
  | 'none'
  /** The streamer has asked for it, with Go Live or in OBS, but viewers get nothing yet, or nothing at the moment. */
  | 'due'
  | 'on air'
  /** The streamer has pressed "Stop Streaming" in OBS. Viewers see the card for a while, and a phone may take over. */
  | 'ended in OBS'
  /** The streamer has pressed Stop, but viewers still get the part of the program that the delay holds. */
  | 'playing out'
  /** The streamer has pressed Stop, and the streams to the platforms are ending. */
  | 'ending';

/** Whether viewers get anything, if only the card or the delayed rest of a stopped broadcast. */
export const isOnAir = (phase: BroadcastPhase): boolean => ['on air', 'ended in OBS', 'playing out'].includes(phase);

/** Whether the streamer has asked for the broadcast, and hasn't ended it. */
export const isWanted = (phase: BroadcastPhase): boolean => phase === 'due' || phase === 'on air';
