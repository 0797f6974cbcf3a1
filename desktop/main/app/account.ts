/** The signed-in account, as the service describes it. */
import type { ApiFetch } from '#protocol/api-result.ts';
import { listOf, recordOf } from '#shared/outside-data.ts';

export interface Account {
  /** Null until somebody is signed in; then it stays for the rest of the run. */
  readonly chatlogAccountId: () => Promise<string | null>;
  /** Channels whose chat the account may archive. Nothing but this list decides that. */
  readonly chatlogChannels: () => Promise<readonly unknown[]>;
}

export function createAccount(apiFetch: ApiFetch): Account {
  let accountId: string | null = null;
  return {
    async chatlogAccountId() {
      if (accountId !== null) return accountId;
      const { ok, data } = await apiFetch('/api/account/');
      const { id } = recordOf(data);
      if (ok && (typeof id === 'string' || typeof id === 'number')) accountId = String(id);
      return accountId;
    },
    async chatlogChannels() {
      const { ok, data } = await apiFetch('/api/chatlog/channels');
      return ok ? listOf(recordOf(data).channels) : [];
    },
  };
}
