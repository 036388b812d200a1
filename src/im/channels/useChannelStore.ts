/*
 * Keeps the accounts and their runtime statuses for the settings, along with the state of the last
 * load. Reads replace a whole list and are guarded so that only the latest started one may write;
 * changes wait for the server and then patch the list. Reads handle their own failures, while
 * changes reject for the caller to handle. A reset empties the store and cancels running reads,
 * and a reconnect repeats a load that had failed.
 */
import { create } from "zustand";
import type {
  ChannelAccount,
  ChannelRuntimeStatus,
  CreateChannelAccountRequest,
  UpdateChannelAccountRequest,
} from "#protocol/api/channel.ts";
import { latestOnly } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { channelApi } from "./channelApi.ts";

interface ChannelState {
  accounts: readonly ChannelAccount[];
  runtimeStatuses: readonly ChannelRuntimeStatus[];
  loading: boolean;
  /** Why the accounts could not be loaded last. */
  error: string | null;

  /** Reads the accounts. Never fails: `error` says what went wrong. */
  fetchAccounts(organizationId: string): Promise<void>;
  /** Reads how the accounts do. Without an answer the last states stay. */
  fetchRuntimeStatuses(organizationId: string): Promise<void>;
  /** Creates an account. This and the next ones fail like the request. */
  createAccount(fields: CreateChannelAccountRequest): Promise<ChannelAccount>;
  updateAccount(accountId: string, changes: UpdateChannelAccountRequest): Promise<void>;
  deleteAccount(accountId: string): Promise<void>;
  getStatusForAccount(channel: string, accountId: string): ChannelRuntimeStatus | undefined;
  clearAll(): void;
}

const log = createLogger("Channel");
const EMPTY = { accounts: [], runtimeStatuses: [], loading: false, error: null };
/** An answer for another organisation, or from before the account has ended, comes too late. */
const lists = latestOnly();
/**
 * Separate from the accounts, as the statuses are read every few seconds and would otherwise
 * outdate an account load that is still running.
 */
const statuses = latestOnly();

/** An organisation's accounts on chat platforms. */
export const useChannelStore = create<ChannelState>()((set, get) => ({
  ...EMPTY,

  async fetchAccounts(organizationId) {
    const isLatest = lists.start();
    set({ loading: true, error: null });
    try {
      const accounts = await channelApi.listAccounts(organizationId);
      if (isLatest()) set({ accounts, loading: false });
    } catch (error) {
      // A newer read or a reset owns `loading` and `error` by now.
      if (!isLatest()) return;
      log.error("fetchAccounts failed:", { organizationId, error });
      const message = error instanceof Error ? error.message : "";
      // An error with an empty message, or something thrown that is no Error, gets the general
      // text, since readers of `error` test it for truth and would take an empty one for success.
      set({ loading: false, error: message || i18n.t("channel:errors.loadAccountsFailed") });
    }
  },
  async fetchRuntimeStatuses(organizationId) {
    const isLatest = statuses.start();
    try {
      const runtimeStatuses = await channelApi.listRuntimeStatus(organizationId);
      if (isLatest()) set({ runtimeStatuses });
    } catch (error) {
      log.warn("fetchRuntimeStatuses failed (non-critical):", { organizationId, error });
    }
  },
  async createAccount(fields) {
    const account = await channelApi.createAccount(fields);
    set(({ accounts }) => ({ accounts: [...accounts, account] }));
    return account;
  },
  async updateAccount(accountId, changes) {
    const changed = await channelApi.updateAccount(accountId, changes);
    // The server's answer replaces the whole entry, not just the changed fields. An id that isn't
    // in the list changes nothing.
    set(({ accounts }) => ({
      accounts: accounts.map((account) => (account.id === accountId ? changed : account)),
    }));
  },
  async deleteAccount(accountId) {
    await channelApi.deleteAccount(accountId);
    set(({ accounts }) => ({ accounts: accounts.filter(({ id }) => id !== accountId) }));
  },
  getStatusForAccount: (channel, accountId) =>
    get().runtimeStatuses.find((status) => status.channel === channel && status.account_id === accountId),
  clearAll() {
    // Cancelled reads no longer write, not even `loading: false`, so the reset has to set that
    // itself through EMPTY.
    lists.cancel();
    statuses.cancel();
    set(EMPTY);
  },
}));

registerResetAction("channel", "reset", () => useChannelStore.getState().clearAll());
registerResetAction("channel", "reconnected", async (organizationId) => {
  const { error, fetchAccounts } = useChannelStore.getState();
  // Only a failed load is repeated; accounts that came through aren't read again.
  if (error) await fetchAccounts(organizationId);
});
