/** News for a streamer who looks at the game and not at the app: a notification that opens Streamer Mode when clicked. */
import type { DesktopNotification, ShellDesktop } from '#platform/shell/shell.ts';
import { errorText } from '#shared/error-text.ts';

export type TellStreamer = (news: Omit<DesktopNotification, 'onClick'>) => void;

/** Never fails: a notification that can't be shown must not cost those who only report something. */
export function createTellStreamer(notify: ShellDesktop['notify'], openStreamerWindow: () => void): TellStreamer {
  return (news) => {
    try {
      notify({ ...news, onClick: openStreamerWindow });
    } catch (error) {
      console.error(`[notify] failed: ${errorText(error)}`);
    }
  };
}
