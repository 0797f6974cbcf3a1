/** If the streamer quits the app while viewers still get the end of a delayed broadcast, the app asks first. */
import type { Shell, ShellWindow } from '#platform/shell/shell.ts';
import { errorText } from '#shared/error-text.ts';

/** Resolves to true if the streamer agrees to cut viewers off, or if the question can't be shown. */
export async function askToCutDelay(
  messageBox: Shell['desktop']['messageBox'],
  parent: ShellWindow | undefined,
): Promise<boolean> {
  try {
    const answer = await messageBox({
      type: 'warning',
      title: 'Your viewers are still watching',
      message: 'Vesk is still sending the last of your delayed stream.',
      detail:
        'Closing Vesk now cuts your viewers off before the ending they are still watching. ' +
        'Keep it open for a few more seconds, or cut now and end immediately.',
      buttons: ['Keep sending', 'Cut now and quit'],
      defaultButton: 0,
      cancelButton: 0,
      ...(parent && { parent }),
    });
    return answer === 1;
  } catch (error) {
    console.error(`[delay] quit guard dialog failed: ${errorText(error)}`);
    return true;
  }
}
