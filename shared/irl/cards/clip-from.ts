/** Cuts off the beginning of a clip, for example the part of a countdown whose time has passed. */
import { classifyAudio, classifyVideo, type FlvTag } from '../flv.ts';
import { isRealKeyframe } from '../program-output.ts';

/** Begins with the key frame nearest to `ms`, after the headers that a player needs. */
export function clipFrom(clip: readonly FlvTag[], ms: number): readonly FlvTag[] {
  const keyframes = clip.filter(({ kind, payload }) => kind === 'video' && isRealKeyframe(payload));
  const distance = ({ timestamp }: FlvTag) => Math.abs(timestamp - ms);
  const [start] = keyframes.toSorted((one, other) => distance(one) - distance(other));
  if (!start || start === keyframes[0]) return clip;
  const rest = clip.filter((tag) => !isHeader(tag) && tag.timestamp >= start.timestamp);
  return [...clip.filter(isHeader), ...rest.map((tag) => ({ ...tag, timestamp: tag.timestamp - start.timestamp }))];
}

function isHeader({ kind, payload }: FlvTag): boolean {
  return (kind === 'audio' ? classifyAudio(payload) : classifyVideo(payload)).sequenceHeader;
}
