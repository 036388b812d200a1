import { useSessionCodeRootStore } from "#src/chat/runtime/sessionCodeRoots.ts";
import { scopeSessionId } from "#src/shell/conversationScopes.ts";
import { resolveSpaceWorkingDir, useSpaceStore } from "#src/spaces/useSpaceStore.ts";

/** Where the agent of a conversation works: in a folder of its own, or else in the workspace's. */
export function resolveWorkFolder(
  spaceId: string | null,
  tabScopeKey: string | null | undefined,
): string | undefined {
  const sessionId = tabScopeKey && scopeSessionId(tabScopeKey);
  const bound = sessionId ? useSessionCodeRootStore.getState().getBinding(sessionId) : undefined;
  return bound?.rootPath ?? resolveSpaceWorkingDir(spaceId);
}

export function useWorkFolder(spaceId: string | null, tabScopeKey: string): string | undefined {
  useSessionCodeRootStore(({ bindings }) => bindings);
  return useSpaceStore(() => resolveWorkFolder(spaceId, tabScopeKey));
}
