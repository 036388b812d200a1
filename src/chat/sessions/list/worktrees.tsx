import type { TFunction } from "i18next";
import { FolderGit2 } from "lucide-react";
import { useEffect, useMemo } from "react";
import type { ChatSession } from "#protocol/api/chat.ts";
import { hydrateSessionCodeRoots, useSessionCodeRootStore } from "#src/chat/runtime/sessionCodeRoots.ts";
import { isSamePath, pathBelow } from "#src/services/paths.ts";
import { resolveSpaceWorkingDir } from "#src/spaces/useSpaceStore.ts";
import type { SessionListItem } from "./listItems.ts";

/** Asks the host where the agents of the listed conversations work, whenever others come into the list. */
export function useListedWorktrees(items: readonly SessionListItem[]): void {
  const listed = useMemo(() => {
    const ids = items.flatMap((item) => (item.type === "session" ? [item.session.id] : []));
    return ids.toSorted().join(" ");
  }, [items]);
  useEffect(() => {
    void hydrateSessionCodeRoots(listed.split(" "));
  }, [listed]);
}

/** Says in which worktree the agent of a conversation works; nothing where it works in the workspace's own folder. */
export function useWorktreeText(
  { id, space_id, workspace_id }: ChatSession,
  t: TFunction<"chat">,
): string | undefined {
  const root = useSessionCodeRootStore(({ bindings }) => {
    const bound = bindings[id];
    const home = bound && resolveSpaceWorkingDir(workspace_id ?? space_id);
    // the repository may begin above the workspace's folder
    const isHome =
      home && (isSamePath(bound.rootPath, home) || pathBelow(bound.rootPath, home) !== undefined);
    return isHome ? undefined : bound;
  });
  if (!root) return undefined;
  return t("session.linkedWorktreeIndicator", "独立工作树：{{branch}} · {{path}}", {
    branch: root.branch ?? t("session.linkedWorktreeDetached", "分离头指针"),
    path: root.rootPath,
  });
}

export const WorktreeSign = ({ text }: { text: string }) => (
  <FolderGit2 size={14} role="img" aria-label={text} />
);
