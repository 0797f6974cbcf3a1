/** Copies the chat into an archive until it is killed. A test runs this program twice at once, with one archive. */
import { setTimeout as sleep } from 'node:timers/promises';
import { createAccount } from '../../desktop/main/app/account.ts';
import { createArchiver } from '../../desktop/main/chatlog/archiver.ts';
import { apiFetchTo } from '../support/api-fetch.ts';

const [serviceUrl = '', appDataDir = '', speed = '1'] = process.argv.slice(2);
const apiFetch = apiFetchTo(serviceUrl, { 'x-program': String(process.pid) });
const now = () => Date.now() * Number(speed);
const archiver = createArchiver({ ...createAccount(apiFetch), apiFetch, appDataDir, now });
for (;;) {
  await archiver.runChatlogSync('interval');
  await sleep(20);
}
