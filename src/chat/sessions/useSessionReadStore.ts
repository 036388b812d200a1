import { create } from "zustand";
import { isRecord } from "#src/bridge/values.ts";
import { createLogger } from "#src/services/log.ts";
import { PERSIST_KEYS } from "#src/services/persist.ts";
import { registerStoreReset } from "#src/services/resets.ts";

type ViewTimes = Readonly<Record<string, string>>;

interface SessionReadState {
  /** When each chat session was last looked at, as ISO times. */
  lastViewedAt: ViewTimes;
  markViewed(sessionId: string): void;
  /** Keeps the times aside while somebody else uses this installation. */
  preserveForAccount(accountId: string): void;
  restoreForAccount(accountId: string): void;
}

interface AccountsCache {
  version: 1;
  accounts: Record<string, { lastViewedAt: ViewTimes; updatedAt: string }>;
}

const log = createLogger("SessionRead");

export const useSessionReadStore = create<SessionReadState>()((set, get) => ({
  lastViewedAt: {},
  markViewed: (sessionId) =>
    set(({ lastViewedAt }) => ({
      lastViewedAt: { ...lastViewedAt, [sessionId]: new Date().toISOString() },
    })),
  preserveForAccount(accountId) {
    const cache = readCache();
    cache.accounts[accountId] = { lastViewedAt: get().lastViewedAt, updatedAt: new Date().toISOString() };
    try {
      localStorage.setItem(PERSIST_KEYS.sessionReadAccounts, JSON.stringify(cache));
    } catch (error) {
      log.warn("the read sessions could not be kept:", error);
    }
  },
  restoreForAccount: (accountId) =>
    set({ lastViewedAt: readCache().accounts[accountId]?.lastViewedAt ?? {} }),
}));

registerStoreReset("session-read", useSessionReadStore);

function readCache(): AccountsCache {
  try {
    const cache = JSON.parse(localStorage.getItem(PERSIST_KEYS.sessionReadAccounts) ?? "null");
    if (cache?.version === 1 && isRecord(cache.accounts))
      return { version: 1, accounts: Object.fromEntries(Object.entries(cache.accounts).filter(isWhole)) };
  } catch {
    // a damaged record starts anew
  }
  return { version: 1, accounts: {} };
}

function isWhole(entry: [string, unknown]): entry is [string, AccountsCache["accounts"][string]] {
  const [accountId, kept] = entry as [string, Partial<AccountsCache["accounts"][string]> | null];
  return Boolean(accountId.trim()) && typeof kept?.updatedAt === "string" && isRecord(kept.lastViewedAt);
}
