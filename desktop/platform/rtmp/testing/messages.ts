/** Each message ends with a number by which the test recognises it. */
import { MediaMessage } from '../media.ts';

export const avcHeader = Buffer.of(0x17, 0, 0, 0, 0, 1);
export const aacHeader = Buffer.of(0xaf, 0, 0x11, 0x90);
export const keyFrame = (number: number, bytes = 6): Buffer => frame(0x17, number, bytes);
export const laterFrame = (number: number, bytes = 6): Buffer => frame(0x27, number, bytes);
export const sound = (number: number): Buffer => Buffer.of(0xaf, 1, number);

function frame(firstByte: number, number: number, bytes: number): Buffer {
  const payload = Buffer.alloc(bytes, number);
  payload.set([firstByte, 1, 0, 0, 0]);
  return payload;
}

export const video = (payload: Buffer, timestamp: number): MediaMessage =>
  new MediaMessage('video', payload, timestamp);
export const audio = (payload: Buffer, timestamp: number): MediaMessage =>
  new MediaMessage('audio', payload, timestamp);
