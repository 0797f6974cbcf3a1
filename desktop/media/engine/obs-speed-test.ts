/**
 * Recognises the speed test of OBS's setup wizard. For the test, OBS streams a few seconds of noise, which viewers must
 * not see.
 */
import type { PublishSession } from '#platform/rtmp/index.ts';
import { pictureSizeIn } from '#shared/irl/flv.ts';
import { readFirstVideo } from './first-video.ts';

/** The width and the height of the picture that OBS sends for the test, in pixels. */
const TEST_EDGE = 128;

/** Calls `onTest` as soon as the first video message shows that the stream is only a speed test. */
export function watchForSpeedTest(publish: PublishSession, onTest: () => void): void {
  readFirstVideo(publish, (payload) => {
    const size = pictureSizeIn(payload);
    if (size?.width === TEST_EDGE && size.height === TEST_EDGE) onTest();
  });
}
