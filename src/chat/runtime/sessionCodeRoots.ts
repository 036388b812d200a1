import { create } from "zustand";
import type {
  BindCodeRootRequest,
  CodeRoot,
  CodeRootBound,
  CodeRootRefusal,
} from "#protocol/host/codeRoots.ts";
import type { FailedOutcome } from "#protocol/host/envelope.ts";
import { norvane } from "#src/bridge/host.ts";
import { type ById, without } from "#src/services/byId.ts";
import { createLogger } from "#src/services/log.ts";
import i18n from "#src/services/i18n.ts";
import { fileNameOf, isSamePath, pathBelow } from "#src/services/paths.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { resolveSpaceWorkingDir, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { changeComposer } from "./composerState.ts";
import { useChatStore } from "./useChatStore.ts";

interface SessionCodeRootBinding extends CodeRoot {
  status: "active";
}

export type BindSessionCodeRootResult =
  | Extract<CodeRootBound, { success: true }>
  | (FailedOutcome & { reason: CodeRootRefusal | "ipc_unavailable" });

interface SessionCodeRootState {
  /** The folder in which each conversation's agent works, where that isn't the workspace's own. */
  bindings: ById<SessionCodeRootBinding>;
  getBinding(sessionId: string): SessionCodeRootBinding | undefined;
  setBindingLocal(sessionId: string, binding: SessionCodeRootBinding): void;
}

/** What the host knows, for quick reads. */
export const useSessionCodeRootStore = create<SessionCodeRootState>()((set, get) => ({
  bindings: {},
  getBinding: (sessionId) => get().bindings[sessionId],
  setBindingLocal: (sessionId, binding) =>
    set(({ bindings }) => ({ bindings: { ...bindings, [sessionId]: binding } })),
}));
registerStoreReset("session-code-roots", useSessionCodeRootStore);

const log = createLogger("SessionCodeRoot");
/** A session's name for the log, which may be shown to others. */
const short = (sessionId: string) => `session=${sessionId.slice(0, 8)}…`;

/** Has the agent of a conversation work in this folder from its next run on. Never fails: the answer says why not. */
export async function bindSessionCodeRoot(request: BindCodeRootRequest): Promise<BindSessionCodeRootResult> {
  const bind = norvane()?.agent?.bindSessionCodeRoot;
  const { sessionId, tabKey, branch, title } = request;
  if (!bind) {
    log.warn("bindSessionCodeRoot: agent IPC not available");
    return { success: false, error: "agent IPC not available", reason: "ipc_unavailable" };
  }
  try {
    const answer = await bind(request);
    if (!answer.success) {
      log.warn(`bind failed ${short(sessionId)} reason=${answer.reason}`);
      return answer;
    }
    const { rootPath, revision } = answer;
    const named = { ...(tabKey && { tabKey }), ...(branch && { branch }), ...(title && { title }) };
    useSessionCodeRootStore.getState().setBindingLocal(sessionId, { rootPath, ...named, status: "active" });
    log.info(`bound ${short(sessionId)} revision=${revision}`);
    return answer;
  } catch (error) {
    const { name, message } = error instanceof Error ? error : new Error(String(error));
    log.error("bindSessionCodeRoot threw", { errorType: name, error: message });
    return { success: false, error: message || "bindSessionCodeRoot failed", reason: "ipc_unavailable" };
  }
}

/** Asks the host where the agents of these conversations work, and answers how many have a folder of their own. */
export async function hydrateSessionCodeRoots(ids: readonly string[]): Promise<number> {
  const sessionIds = [...new Set(ids.map((id) => id.trim()).filter(Boolean))];
  const list = norvane()?.agent?.listSessionCodeRoots;
  if (sessionIds.length === 0 || !list) return 0;
  const isSameAccount = watchAccount();
  const before = useSessionCodeRootStore.getState().bindings;
  try {
    const { success, bindings: found, gone = {} } = await list({ sessionIds });
    if (!success || !found || !isSameAccount()) return 0;
    useSessionCodeRootStore.setState(({ bindings }) => {
      let next = bindings;
      for (const id of sessionIds) {
        // bound anew while the host was asked
        if (bindings[id] !== before[id]) continue;
        const root = found[id];
        if (!root?.rootPath) next = without(next, id);
        else if (!isSameBinding(next[id], root)) next = { ...next, [id]: { ...root, status: "active" } };
      }
      return next === bindings ? {} : { bindings: next };
    });
    for (const [id, root] of Object.entries(gone)) tellGone(id, root);
    return Object.values(found).filter(({ rootPath }) => rootPath).length;
  } catch (error) {
    log.error("hydrateSessionCodeRoots threw", { error: error instanceof Error ? error.message : error });
    return 0;
  }
}

/** The folders that this window has said to be gone, by their conversations. */
const toldGone = new Map<string, string>();

/**
 * Says that the worktree of the conversation in sight was deleted, perhaps while Norvane was closed: its agent works in the
 * workspace's folder again.
 */
function tellGone(sessionId: string, { rootPath, branch }: CodeRoot): void {
  if (toldGone.get(sessionId) === rootPath) return;
  const { currentSessionId, currentSessionIdBySpaceId } = useChatStore.getState();
  const shown = Object.entries(currentSessionIdBySpaceId).find(([, id]) => id === sessionId);
  const path = shown && resolveSpaceWorkingDir(shown[0]);
  if (!path || sessionId !== currentSessionId) return;
  toldGone.set(sessionId, rootPath);
  toast.warning(i18n.t("context:codeWorkspace.worktreeSwitched", { path }), {
    title: i18n.t("context:codeWorkspace.worktreeGone", "worktree「{{name}}」已不存在", {
      name: branch ?? fileNameOf(rootPath),
    }),
  });
}

const isSameBinding = (known: SessionCodeRootBinding | undefined, { rootPath, branch, title }: CodeRoot) =>
  known?.rootPath === rootPath && known.branch === branch && known.title === title;

/** Reads where the conversations on screen work; another window may have bound them meanwhile. */
export async function hydrateShownCodeRoots(): Promise<void> {
  // the host first hears in which organisation the person is
  await Promise.resolve();
  const shown = Object.values(useChatStore.getState().currentSessionIdBySpaceId);
  await hydrateSessionCodeRoots(shown.filter((id) => id !== null));
}

/** Called once, when the window starts. */
export function followCodeRoots(): void {
  void hydrateShownCodeRoots();
  useChatStore.subscribe((state, before) => {
    if (state.currentSessionIdBySpaceId !== before.currentSessionIdBySpaceId) void hydrateShownCodeRoots();
  });
  useSpaceStore.subscribe((state, before) => {
    if (state.selectedSpace !== before.selectedSpace) void hydrateShownCodeRoots();
  });
}

/** The next message no longer points the agent to code in the folder that it has left. */
export function pruneCodeRefsForRootChange(
  sessionId: string,
  rootPath: string,
  previousRootPath: string | undefined,
): void {
  if (!previousRootPath || isSamePath(rootPath, previousRootPath)) return;
  const isLeft = (path: string) =>
    pathBelow(previousRootPath, path) !== undefined && pathBelow(rootPath, path) === undefined;
  changeComposer(conversationScopeKey(sessionId), (content) => {
    const kept = content.contextRefs.filter(
      ({ type, resourceId }) => !(type.startsWith("code_") && isLeft(resourceId)),
    );
    return kept.length === content.contextRefs.length ? content : { ...content, contextRefs: kept };
  });
}
