import {
  createJSONStorage,
  type PersistOptions,
  type PersistStorage,
  type StateStorage,
  type StorageValue,
} from "zustand/middleware";
import { PAGE_KEY } from "#protocol/host/messages.ts";
import { isRecord } from "#src/bridge/values.ts";
import { createLogger } from "./log.ts";
import { registerResetAction } from "./resets.ts";

/** Keys of local storage that more than one module reads or must know of. */
export const PERSIST_KEYS = {
  ui: "norvane-prefs-ui",
  uiSettingTimes: "norvane-prefs-times",
  i18n: "norvane-prefs-language",
  organization: "norvane-organization",
  signedOut: "norvane-signed-out",
  bookmarks: "norvane-bookmarks",
  deviceFingerprint: "norvane-device-fingerprint",
  spaces: "norvane-spaces",
  chat: "norvane-chat",
  chatPlaces: "norvane-chat-places",
  chatDrafts: "norvane-chat-drafts",
  agents: "norvane-agent-store",
  approvalModes: "norvane-approval-modes",
  modelHabits: "norvane-model-habits",
  kidsMode: "norvane-kids-mode",
  expertFavorites: "norvane-expert-favorites",
  deviceModels: "norvane-device-models",
  importHint: "norvane-import-hint",
  terminalSessions: "terminal-sessions",
  terminalSplit: "norvane-terminal-split",
  contextFolders: "context-folder-v2",
  search: "norvane-search",
  pinnedApps: "norvane-pinned-apps",
  codeWorkspaces: "norvane-code-workspaces",
  tables: "norvane-tables",
  voice: "norvane-voice",
  browser: "norvane-browser",
} as const;

/** Records that go with their account, also when their room has not loaded. */
const ACCOUNT_RECORDS: readonly string[] = [
  // earlier versions kept folders here
  "norvane-work-folders",
  PERSIST_KEYS.spaces,
  PERSIST_KEYS.chat,
  PERSIST_KEYS.chatPlaces,
  PERSIST_KEYS.chatDrafts,
  PERSIST_KEYS.approvalModes,
  PERSIST_KEYS.modelHabits,
  PERSIST_KEYS.kidsMode,
  PERSIST_KEYS.expertFavorites,
  PERSIST_KEYS.deviceModels,
  PERSIST_KEYS.importHint,
  PERSIST_KEYS.terminalSessions,
  PERSIST_KEYS.terminalSplit,
  PERSIST_KEYS.contextFolders,
  PERSIST_KEYS.search,
  PERSIST_KEYS.codeWorkspaces,
  PERSIST_KEYS.tables,
  PERSIST_KEYS.voice,
  PERSIST_KEYS.browser,
];

export function dropAccountRecords(): void {
  for (const key of ACCOUNT_RECORDS) localStorage.removeItem(key);
}

registerResetAction("account-records", "reset", dropAccountRecords);

/** Where a record goes that its store could not read: the store's next write replaces the original. */
const UNREADABLE_RECORDS = "norvane:unreadable";

/**
 * What survives a change of the store version: what people wrote, chose or would have to do again. Each key
 * stands for those below it as well ("norvane:drafts" for "norvane:drafts:" and an id).
 */
export const STORE_VERSION_KEEP_KEYS: readonly string[] = [
  PAGE_KEY.STORED,
  PERSIST_KEYS.ui,
  PERSIST_KEYS.uiSettingTimes,
  PERSIST_KEYS.i18n,
  PERSIST_KEYS.organization,
  PERSIST_KEYS.signedOut,
  PERSIST_KEYS.bookmarks,
  PERSIST_KEYS.deviceFingerprint,
  PERSIST_KEYS.chatDrafts,
  PERSIST_KEYS.pinnedApps,
  PERSIST_KEYS.approvalModes,
  PERSIST_KEYS.modelHabits,
  PERSIST_KEYS.kidsMode,
  PERSIST_KEYS.expertFavorites,
  PERSIST_KEYS.deviceModels,
  PERSIST_KEYS.importHint,
  PERSIST_KEYS.terminalSessions,
  PERSIST_KEYS.terminalSplit,
  PERSIST_KEYS.contextFolders,
  PERSIST_KEYS.codeWorkspaces,
  PERSIST_KEYS.tables,
  PERSIST_KEYS.voice,
  PERSIST_KEYS.browser,
  PERSIST_KEYS.search,
  UNREADABLE_RECORDS,
  PERSIST_KEYS.agents,
  "norvane-agent-space-store",
  "norvane:onboarding",
  "norvane:drafts",
  "norvane:tabs",
  "norvane:pending-uploads",
  "norvane-space-view-prefs",
  "norvane:section",
  "norvane:home",
  "norvane:tracker",
];

/** Older names of kept keys, which a store still reads when its own key is empty. */
export const PERSIST_KEY_ALIASES: Readonly<Record<string, string>> = {
  "norvane-ui-store": PERSIST_KEYS.ui,
  "agent-bookmarks": PERSIST_KEYS.bookmarks,
};

export interface PersistSafetyEvent {
  type:
    | "merge_failed"
    | "migrate_failed"
    | "rehydrate_setup_failed"
    | "rehydrate_error"
    | "rehydrate_callback_failed";
  storeName: string;
  error: unknown;
}

type SafetyOptions<State, Persisted> = PersistOptions<State, Persisted> & {
  onSafetyEvent?: (event: PersistSafetyEvent) => void;
  /**
   * How long nothing must have changed before a large record is written, unless the person leaves the window. One that
   * never rests is written all the same, a few times less often.
   */
  settleMs?: number;
};

/**
 * Persistence options under which a damaged record, a failing migration, a failing hook or a full storage can never
 * keep the store, and with it the page, from working. A record that the store can't read as it is goes aside before
 * anything is written in its place.
 */
export function withPersistSafety<State, Persisted = State>(
  options: SafetyOptions<State, Persisted>,
): PersistOptions<State, Persisted> {
  const { onSafetyEvent, settleMs, ...safe } = options;
  const { name, merge, migrate, onRehydrateStorage } = options;

  const report = (type: PersistSafetyEvent["type"], what: string, error: unknown) => {
    safetyLog(name).error(what, error);
    onSafetyEvent?.({ type, storeName: name, error });
  };

  /** Later states hold what people chose, such as nothing in the place of a record. */
  let initial: State | undefined;
  safe.merge = (persisted, current) => {
    try {
      const readable = readableFields(persisted, (initial ??= current));
      if (hasMore(persisted, readable)) {
        keepRecordAside(name);
        safetyLog(name).warn("fields of another kind are left out");
      }
      return merge ? merge(readable, current) : { ...current, ...readable };
    } catch (error) {
      keepRecordAside(name);
      report("merge_failed", "merge failed, falling back to defaults", error);
      return current;
    }
  };

  const keepRaw = (persisted: unknown, error: unknown) => {
    keepRecordAside(name);
    report("migrate_failed", "migrate failed, passing raw state to merge for best-effort recovery", error);
    return (persisted ?? {}) as Persisted;
  };
  safe.migrate = (persisted, version) => {
    if (!migrate) {
      keepRecordAside(name);
      safetyLog(name).warn(`the record of version ${version} is read as it is`);
      return persisted as Persisted;
    }
    try {
      const migrated = migrate(persisted, version);
      return isPromise(migrated)
        ? migrated.then(undefined, (error: unknown) => keepRaw(persisted, error))
        : migrated;
    } catch (error) {
      return keepRaw(persisted, error);
    }
  };

  safe.onRehydrateStorage = (state) => {
    try {
      const callback = onRehydrateStorage?.(state);
      return guarded(typeof callback === "function" ? callback : () => undefined);
    } catch (error) {
      report("rehydrate_setup_failed", "onRehydrateStorage setup failed", error);
    }
  };

  const guarded =
    (callback: (state?: State, error?: unknown) => void) =>
    (state?: State, error?: unknown): void => {
      if (error) return report("rehydrate_error", "rehydration error", error);
      try {
        callback(state, error);
      } catch (failure) {
        report("rehydrate_callback_failed", "onRehydrateStorage callback failed", failure);
      }
    };

  const storage = options.storage ?? createJSONStorage<Persisted>(() => localStorage);
  if (storage) safe.storage = forgiving(storage, settleMs);
  return safe;
}

/** Whoever works with a list, a record or an action would fail over anything else, at this start and every next one. */
function readableFields<State>(persisted: unknown, initial: State): Partial<State> {
  const known = initial as Readonly<Record<string, unknown>>;
  const isReadable = ([field, value]: [string, unknown]) =>
    ["plain", kindOf(value)].includes(kindOf(known[field]));
  const fields = isRecord(persisted) ? Object.entries(persisted) : [];
  return Object.fromEntries(fields.filter(isReadable)) as Partial<State>;
}

function kindOf(value: unknown): "list" | "record" | "action" | "plain" {
  if (Array.isArray(value)) return "list";
  if (typeof value === "function") return "action";
  return isRecord(value) ? "record" : "plain";
}

const hasMore = (persisted: unknown, readable: object) =>
  isRecord(persisted) ? Object.keys(persisted).length > Object.keys(readable).length : persisted != null;

interface SharedStore {
  persist: { getOptions(): { name?: string }; rehydrate(): unknown };
}

/** Has a store take over what other windows write. Else the next write of this window would undo it. */
export function shareBetweenWindows({ persist }: SharedStore): void {
  window.addEventListener("storage", ({ key, newValue }) => {
    if (key === persist.getOptions().name && newValue) void persist.rehydrate();
  });
}

let isFull = false;
let tellFull: (() => void) | undefined;

/** Says to the user that what changes from now on is lost with the window; at most once a window. */
export function setFullStorageNotice(tell: () => void): void {
  tellFull = tell;
  if (isFull) tell();
}

/** Notes that local storage is full, for whatever else keeps something there and finds no room. */
export function noteFullStorage(): void {
  if (!isFull) tellFull?.();
  isFull = true;
}

/**
 * A store goes on from memory when its record can't be written. Stores change much that they don't keep: a record
 * with nothing new isn't written again.
 */
function forgiving<Persisted>(
  storage: PersistStorage<Persisted>,
  settleMs: number | undefined,
): PersistStorage<Persisted> {
  let latest: StorageValue<Persisted> | undefined;
  const write = (name: string, value: StorageValue<Persisted>) => {
    if (onlyCopies.has(name)) return;
    try {
      return storage.setItem(name, value);
    } catch (error) {
      safetyLog(name).error("the record could not be written:", error);
      noteFullStorage();
    }
  };
  const later = settleMs === undefined ? undefined : settled(write, settleMs);
  return {
    getItem(name) {
      // another window may have written something else since
      latest = undefined;
      try {
        return storage.getItem(name);
      } catch (error) {
        keepRecordAside(name);
        throw error;
      }
    },
    setItem(name, value) {
      if (latest && hasSameValues(latest.state, value.state)) return;
      latest = value;
      return later ? later.write(name, value) : write(name, value);
    },
    removeItem(name) {
      latest = undefined;
      later?.cancel();
      return storage.removeItem(name);
    },
  };
}

function hasSameValues(one: unknown, other: unknown): boolean {
  if (!isRecord(one) || !isRecord(other)) return Object.is(one, other);
  const names = Object.keys(one);
  return (
    names.length === Object.keys(other).length && names.every((name) => Object.is(one[name], other[name]))
  );
}

/** After how many times that pause a change is written, while others follow without one. */
const LONGEST_SETTLING = 10;

function settled<Args extends unknown[]>(work: (...args: Args) => unknown, settleMs: number) {
  let waiting: Args | undefined;
  let waitingSince = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const cancel = () => {
    clearTimeout(timer);
    waiting = undefined;
  };
  const finish = () => {
    const args = waiting;
    cancel();
    if (args) work(...args);
  };
  window.addEventListener("pagehide", finish);
  // the window that they go to shall know it before they change something there
  window.addEventListener("blur", finish);
  document.addEventListener("visibilitychange", () => document.hidden && finish());
  return {
    write(...args: Args) {
      if (!waiting) waitingSince = Date.now();
      clearTimeout(timer);
      waiting = args;
      const latest = waitingSince + LONGEST_SETTLING * settleMs;
      timer = setTimeout(finish, Math.max(0, Math.min(settleMs, latest - Date.now())));
    },
    cancel,
  };
}

/** Records that found no room aside: what can't be read here may still be read by another version. */
const onlyCopies = new Set<string>();

function keepRecordAside(storeName: string): void {
  try {
    const record = localStorage.getItem(storeName);
    if (record != null) localStorage.setItem(`${UNREADABLE_RECORDS}:${storeName}`, record);
  } catch (error) {
    onlyCopies.add(storeName);
    safetyLog(storeName).error("the unreadable record could not be kept aside and stays as it is", error);
  }
}

const safetyLog = (storeName: string) => createLogger(`PersistSafety:${storeName}`);
const migrationLog = createLogger("PersistKeyMigration");

type MaybeAsync<Value> = Value | PromiseLike<Value>;

/**
 * A storage for a store that has moved to a new key: the record under an older key is taken over on the first
 * read. Removing the record removes the old ones too, else they would come back at the next start.
 */
export function createMigratingStorage(storage: StateStorage, legacyKeys: string[]): StateStorage {
  return {
    getItem: (name) =>
      whenKnown(storage.getItem(name), (own) =>
        own == null
          ? whenKnown(copyFromLegacyKeys(storage, name, legacyKeys), (older) => older ?? null)
          : own,
      ),
    setItem: (name, value) => storage.setItem(name, value),
    removeItem(name) {
      const removals = [name, ...legacyKeys].map((key) => storage.removeItem(key));
      return removals.some(isPromise) ? Promise.all(removals) : undefined;
    },
  };
}

/** Copies the first record found under `legacyKeys` to `newKey`; answers it, or nothing when there is none. */
function copyFromLegacyKeys(
  storage: StateStorage,
  newKey: string,
  legacyKeys: string[],
): MaybeAsync<string | undefined> {
  const [legacyKey, ...rest] = legacyKeys;
  if (legacyKey === undefined) return undefined;

  const tryNext = () => copyFromLegacyKeys(storage, newKey, rest);
  const take = (value: string | null) =>
    value == null ? tryNext() : whenKnown(copy(storage, legacyKey, newKey, value), () => value);
  try {
    return whenKnown(storage.getItem(legacyKey), take, tryNext);
  } catch {
    return tryNext();
  }
}

/** Copies a record. Never fails: it serves this start even when it cannot be written. */
function copy(storage: StateStorage, from: string, to: string, value: string): MaybeAsync<void> {
  const done = () => migrationLog.info(`copied "${from}" → "${to}"`);
  const failed = () =>
    migrationLog.warn(`copy failed for "${from}" → "${to}", returning data without persistence`);
  try {
    return whenKnown<unknown, void>(storage.setItem(to, value), done, failed);
  } catch {
    failed();
  }
}

/** Goes on at once where the storage answers at once, as local storage does. */
function whenKnown<Value, Result>(
  value: MaybeAsync<Value>,
  proceed: (value: Value) => MaybeAsync<Result>,
  onFailure?: () => MaybeAsync<Result>,
): MaybeAsync<Result> {
  return isPromise(value) ? value.then(proceed, onFailure) : proceed(value);
}

function isPromise<Value>(value: MaybeAsync<Value>): value is PromiseLike<Value> {
  return typeof (value as PromiseLike<Value> | undefined)?.then === "function";
}
