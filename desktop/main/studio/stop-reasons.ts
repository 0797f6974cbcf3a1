/** Remembers why the studio or a broadcast has ended, so that the app's pages can tell the streamer the reason. */
import type { StopReason } from '#protocol/bridge-records.ts';

export interface StopReasons {
  readonly latest: () => StopReason | null;
  readonly note: (reason: string) => void;
  /** `teardown` is a reason in the words of the log. The app's pages explain only some of these reasons. */
  readonly noteTeardown: (teardown: string) => void;
  readonly forget: () => void;
}

export function createStopReasons(): StopReasons {
  let latest: StopReason | null = null;
  const note = (reason: string) => void (latest = { reason, ts: Date.now() });
  return {
    latest: () => latest,
    note,
    noteTeardown(teardown) {
      const reason = explained(teardown);
      if (reason) note(reason);
    },
    forget: () => void (latest = null),
  };
}

function explained(teardown: string): string | undefined {
  if (/^reconcile:studio-off(:|$)/.test(teardown)) return 'mode-changed';
  if (/^reconcile:res-changed(:|$)/.test(teardown)) return 'res-changed';
  return teardown.includes('both-dark') ? 'both-dark' : undefined;
}
