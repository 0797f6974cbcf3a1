/** Keeps the chat of the streamer's channels on this PC for good, and lets pages search it. */
import { every } from '#platform/os/every.ts';
import { roamingFolder } from '#platform/os/roaming-folder.ts';
import { sleep } from '#platform/os/sleep.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import type { ChatChannel, ChatlogRun, ChatQuery } from '#protocol/bridge-records.ts';
import type { Untrusted } from '#protocol/bridge-rows.ts';
import { errorText } from '#shared/error-text.ts';
import type { Account } from '../app/account.ts';
import type { Feature } from '../app/feature.ts';
import { CHATLOG_THREAD } from '../app/files.ts';
import { answering, refusal } from '../bridge/answers.ts';
import type { MainWindows } from '../windows/index.ts';
import { createArchiveThread } from './archive-thread.ts';
import type { RunReason } from './archiver.ts';

const FIRST_SYNC_MS = 20_000;
const CHATLOG_SYNC_MS = 15 * 60_000;

export interface ChatlogWorld {
  readonly apiFetch: ApiFetch;
  readonly account: Account;
  readonly onMainWindow: MainWindows['onMainWindow'];
  readonly quitting: AbortSignal;
}

export function createChatlog({ apiFetch, account, onMainWindow, quitting }: ChatlogWorld) {
  const { chatlogAccountId, chatlogChannels } = account;
  const thread = createArchiveThread({
    module: CHATLOG_THREAD,
    appDataDir: roamingFolder(),
    main: { apiFetch, chatlogAccountId, chatlogChannels },
  });

  const runChatlogSync = async (reason: RunReason): Promise<ChatlogRun> =>
    quitting.aborted
      ? { skipped: true }
      : thread.ask('runChatlogSync', reason).catch((error: unknown) => ({ error: errorText(error) }));

  let isScheduled = false;
  const startChatlogSync = () => {
    if (isScheduled) return;
    isScheduled = true;
    void sleep(FIRST_SYNC_MS).then(() => runChatlogSync('startup'));
    every(CHATLOG_SYNC_MS, 'chatlog', () => runChatlogSync('interval'), quitting);
  };
  onMainWindow('created', startChatlogSync);
  onMainWindow('focus', () => void runChatlogSync('focus'));

  return {
    handlers: {
      'chatlog.search': (query: Untrusted<ChatQuery>) =>
        thread.ask('search', query).catch((error: unknown) => ({ ...refusal(errorText(error)), rows: [] })),
      'chatlog.status': answering((channel: Untrusted<ChatChannel>) => thread.ask('status', channel)),
      'chatlog.sync': () => runChatlogSync('manual'),
    },
    whenQuitting: () => ({ '[quit] chat archive': thread.end }),
  } satisfies Feature;
}
