/** The signed-in account, as the service describes it. */
import type { ApiFetch } from '#protocol/api-result.ts';
import { idText, isRecord, listOf, recordOf } from '#shared/outside-data.ts';

export interface Account {
  /** Asks the service anew, since another account may have signed in. Null while nobody is signed in. */
  readonly chatlogAccountId: () => Promise<string | null>;
  /** The last answer, for those who can't wait. */
  readonly lastAccountId: () => string | null;
  /** Channels whose chat the account may archive. Nothing but this list decides that. */
  readonly chatlogChannels: () => Promise<readonly unknown[]>;
}

export function createAccount(apiFetch: ApiFetch): Account {
  let accountId: string | null = null;
  return {
    async chatlogAccountId() {
      const { ok, status, data } = await apiFetch('/api/account/');
      if (ok && isRecord(data)) accountId = idText(data.id) ?? null;
      // Anything else says nothing about the account: the service may only be out of reach.
      else if (status === 401) accountId = null;
      return accountId;
    },
    lastAccountId: () => accountId,
    async chatlogChannels() {
      const { ok, data } = await apiFetch('/api/chatlog/channels');
      return ok ? listOf(recordOf(data).channels) : [];
    },
  };
}
