import { create } from "zustand";
import { persist } from "zustand/middleware";
import { type ById, keepEntries, mapValues, without } from "#src/services/byId.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { onScopeCleared, onScopeMoved } from "#src/shell/useSpaceContextTabsStore.ts";
import {
  closeFile,
  type CodeWorkspaceSession,
  countTabs,
  EMPTY_SESSION,
  normalizeKivCodeRootKey,
  normalizeWorkspaceSession,
  withoutPaths,
  withPreview,
} from "./session.ts";

export { normalizeKivCodeRootKey };

/** What the agent hears of a folder with code that stands beside it. */
interface CodeGitContext {
  branch?: string | undefined;
  changedFiles: readonly string[];
  selectedFile?: string | undefined;
}

/** Somebody wants to see lines of a file in the code pane of its root. */
interface PendingReveal {
  filePath: string;
  /** The line to show, from 1; missing, the file shows as it was left. */
  line?: number | undefined;
  endLine?: number | undefined;
  /** The request's number, as each is followed once. */
  requestId: number;
}

interface KivCodeState {
  workspaceSessionsByKey: ById<CodeWorkspaceSession>;
  gitContextByPath: ById<CodeGitContext>;
  pendingReveals: ById<PendingReveal>;

  changeWorkspaceSession(key: string, change: (session: CodeWorkspaceSession) => CodeWorkspaceSession): void;
  closeFileInWorkspaceSession(key: string, groupId: string, path: string): void;
  setWorkspacePreview(key: string, groupId: string, path: string | null, isActive: boolean): void;
  pruneWorkspaceSessionPaths(key: string, paths: readonly string[]): void;
  setGitContext(rootPath: string, context: CodeGitContext): void;
  setPendingReveal(rootPath: string, request: PendingReveal): void;
  /** Takes away the place that is still to be shown, as the code pane goes there now. */
  takePendingReveal(rootPath: string): void;
}

/** How many sessions are kept: those that were changed last. */
const MOST_SESSIONS = 100;
const SETTLE_MS = 500;

const UNSCOPED = "";

/** The key of what is open in a folder: each conversation has files of its own open there. */
export const getKivCodeWorkspaceSessionKey = (scopeKey: string, rootPath: string): string =>
  `${scopeKey}\n${normalizeKivCodeRootKey(rootPath)}`;

/** The folders that this window has changed: no other one takes them from under its person's hands. */
const ownKeys = new Set<string>();

export const useKivCodeStore = create<KivCodeState>()(
  persist(
    (set, get) => {
      const change: KivCodeState["changeWorkspaceSession"] = (key, update) => {
        const before = readWorkspaceSession(get(), key);
        const session = update(before);
        if (session === before) return;
        ownKeys.add(key);
        const unscopedKey = UNSCOPED + key.slice(key.indexOf("\n"));
        const { expandedDirs, recentlyClosedFiles } = session;
        set(({ workspaceSessionsByKey }) => ({
          workspaceSessionsByKey: withLatest(workspaceSessionsByKey, {
            [unscopedKey]: { ...EMPTY_SESSION, expandedDirs, recentlyClosedFiles },
            [key]: session,
          }),
        }));
      };
      return {
        workspaceSessionsByKey: {},
        gitContextByPath: {},
        pendingReveals: {},

        changeWorkspaceSession: change,
        closeFileInWorkspaceSession: (key, groupId, path) =>
          change(key, (session) => closeFile(session, groupId, path)),
        setWorkspacePreview: (key, groupId, path, isActive) =>
          change(key, (session) => withPreview(session, groupId, path, isActive)),
        pruneWorkspaceSessionPaths(key, paths) {
          if (key in get().workspaceSessionsByKey) change(key, (session) => withoutPaths(session, paths));
        },
        setGitContext: (rootPath, context) =>
          set(({ gitContextByPath }) => ({ gitContextByPath: { ...gitContextByPath, [rootPath]: context } })),
        setPendingReveal: (rootPath, request) =>
          set(({ pendingReveals }) => ({
            pendingReveals: { ...pendingReveals, [normalizeKivCodeRootKey(rootPath)]: request },
          })),
        takePendingReveal: (rootPath) =>
          set(({ pendingReveals }) => ({
            pendingReveals: without(pendingReveals, normalizeKivCodeRootKey(rootPath)),
          })),
      };
    },
    withPersistSafety<KivCodeState, Pick<KivCodeState, "workspaceSessionsByKey">>({
      name: PERSIST_KEYS.codeWorkspaces,
      version: 1,
      settleMs: SETTLE_MS,
      partialize: ({ workspaceSessionsByKey }) => ({ workspaceSessionsByKey }),
      merge(stored, current) {
        const { workspaceSessionsByKey = {} } = (stored ?? {}) as Partial<KivCodeState>;
        const own = keepEntries(current.workspaceSessionsByKey, (key) => ownKeys.has(key));
        const others = mapValues(workspaceSessionsByKey, normalizeWorkspaceSession);
        return { ...current, workspaceSessionsByKey: { ...others, ...own } };
      },
    }),
  ),
);

export const readWorkspaceSession = (
  { workspaceSessionsByKey: sessions }: Pick<KivCodeState, "workspaceSessionsByKey">,
  key: string,
): CodeWorkspaceSession =>
  sessions[key] ?? sessions[UNSCOPED + key.slice(key.indexOf("\n"))] ?? EMPTY_SESSION;

/** In how many groups a folder's tab has the file open. */
export const countInWorkspace = (scopeKey: string, rootPath: string, path: string): number =>
  countTabs(
    readWorkspaceSession(useKivCodeStore.getState(), getKivCodeWorkspaceSessionKey(scopeKey, rootPath)),
    path,
  );

function withLatest(
  sessions: ById<CodeWorkspaceSession>,
  latest: ById<CodeWorkspaceSession>,
): ById<CodeWorkspaceSession> {
  const others = Object.entries(sessions).filter(([key]) => !(key in latest));
  return Object.fromEntries([...others, ...Object.entries(latest)].slice(-MOST_SESSIONS));
}

registerResetAction("code-workspaces", "reset", () => {
  ownKeys.clear();
  useKivCodeStore.setState(useKivCodeStore.getInitialState(), true);
});
onScopeMoved((from, to) => {
  const isMoved = (key: string) => key.startsWith(`${from}\n`);
  const { workspaceSessionsByKey } = useKivCodeStore.getState();
  if (!Object.keys(workspaceSessionsByKey).some(isMoved)) return;
  const entries = Object.entries(workspaceSessionsByKey).map(([key, session]) => {
    const newKey = isMoved(key) ? to + key.slice(from.length) : key;
    if (newKey !== key) ownKeys.add(newKey);
    return [newKey, session] as const;
  });
  useKivCodeStore.setState({ workspaceSessionsByKey: Object.fromEntries(entries) });
});
onScopeCleared((scopeKey) =>
  useKivCodeStore.setState(({ workspaceSessionsByKey }) => ({
    workspaceSessionsByKey: keepEntries(workspaceSessionsByKey, (key) => !key.startsWith(`${scopeKey}\n`)),
  })),
);
shareBetweenWindows(useKivCodeStore);

/** The keys of all conversations that have files of this folder open. */
export function sessionsOfFolder(rootPath: string): string[] {
  const end = getKivCodeWorkspaceSessionKey(UNSCOPED, rootPath);
  return Object.keys(useKivCodeStore.getState().workspaceSessionsByKey).filter((key) => key.endsWith(end));
}
