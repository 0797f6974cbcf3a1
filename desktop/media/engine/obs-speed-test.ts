/** To test the speed of a connection, OBS's setup wizard streams a few seconds of noise, which viewers must not see. */
import type { PublishSession } from '#platform/rtmp/index.ts';
import { pictureSizeIn } from '#shared/irl/flv.ts';
import { readFirstVideo } from './first-video.ts';

/** The width and the height of the test's picture, in pixels. */
const TEST_EDGE = 128;

export function watchForSpeedTest(publish: PublishSession, onTest: () => void): void {
  readFirstVideo(publish, (payload) => {
    const size = pictureSizeIn(payload);
    if (size?.width === TEST_EDGE && size.height === TEST_EDGE) onTest();
  });
}
