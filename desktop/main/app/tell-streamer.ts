/**
 * Shows notifications on the desktop, since a streamer often looks at the game and not at the app. A click opens the
 * window "Streamer Mode".
 */
import type { DesktopNotification, ShellDesktop } from '#platform/shell/shell.ts';
import { errorText } from '#shared/error-text.ts';

export type TellStreamer = (news: Omit<DesktopNotification, 'onClick'>) => void;

/** The returned function never throws, since its callers must go on even if nothing can be shown. */
export function createTellStreamer(notify: ShellDesktop['notify'], openStreamerWindow: () => void): TellStreamer {
  return (news) => {
    try {
      notify({ ...news, onClick: openStreamerWindow });
    } catch (error) {
      console.error(`[notify] failed: ${errorText(error)}`);
    }
  };
}
