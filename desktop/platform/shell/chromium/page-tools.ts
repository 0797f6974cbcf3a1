/** Tools that only tests use in a page. */
import type { DevToolsSession } from './devtools.ts';

export interface PageTools {
  /** Runs an expression in the page, as if after a click, and returns its value or what its promise resolves to. */
  readonly evaluate: (expression: string) => Promise<unknown>;
  /** A PNG of the page. */
  readonly screenshot: () => Promise<Buffer>;
  readonly crashPage: () => Promise<void>;
}

export function createPageTools(opened: Promise<DevToolsSession>): PageTools {
  return {
    async evaluate(expression) {
      const page = await opened;
      const how = { awaitPromise: true, returnByValue: true, userGesture: true };
      const { result, exceptionDetails } = await page.send('Runtime.evaluate', { expression, ...how });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value as unknown;
    },
    async screenshot() {
      const page = await opened;
      const { data } = await page.send('Page.captureScreenshot', { format: 'png' });
      return Buffer.from(data, 'base64');
    },
    async crashPage() {
      const page = await opened;
      page.tell('Page.crash');
    },
  };
}
