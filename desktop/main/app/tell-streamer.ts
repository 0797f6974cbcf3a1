/** Shows notifications to a streamer who looks at the game and not at the app. A click opens Streamer Mode. */
import type { DesktopNotification, ShellDesktop } from '#platform/shell/shell.ts';
import { errorText } from '#shared/error-text.ts';

export type TellStreamer = (news: Omit<DesktopNotification, 'onClick'>) => void;

/** Never fails: the code that reports something goes on even if the notification can't be shown. */
export function createTellStreamer(notify: ShellDesktop['notify'], openStreamerWindow: () => void): TellStreamer {
  return (news) => {
    try {
      notify({ ...news, onClick: openStreamerWindow });
    } catch (error) {
      console.error(`[notify] failed: ${errorText(error)}`);
    }
  };
}
