/** What tests do with a page. */
import type { DevToolsSession } from './devtools.ts';
import { evaluate } from './evaluate.ts';

export interface PageTools {
  readonly evaluate: (expression: string) => Promise<unknown>;
  /** In the PNG format. */
  readonly screenshot: () => Promise<Buffer>;
  readonly crashPage: () => Promise<void>;
}

/**
 * The tools can be called before the window has opened, because each waits for `opened` first. If
 * opening fails, their promises reject with the same error.
 */
export function createPageTools(opened: Promise<DevToolsSession>): PageTools {
  return {
    evaluate: async (expression) => evaluate(await opened, expression),
    async screenshot() {
      const page = await opened;
      const { data } = await page.send('Page.captureScreenshot', { format: 'png' });
      return Buffer.from(data, 'base64');
    },
    async crashPage() {
      const page = await opened;
      // Doesn't wait for an answer, which a crashing page may never give. The promise can
      // therefore resolve before the page is gone.
      page.tell('Page.crash');
    },
  };
}
