import { Activity, memo, useMemo, useState } from "react";
import { ChatPanel } from "#src/chat/panel/chatPanel.tsx";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { WorkBranch } from "#src/code/branchControl.tsx";
import { resolveSpaceTabScopeKey } from "#src/opening/tabScopes.ts";
import { useAppPageStore } from "#src/shell/navigation.ts";
import { splitKeys } from "#src/shell/splits.ts";
import { taskPages } from "#src/shell/taskPages.ts";
import { shownKeyOf, splitOf, useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { type SpaceRecord, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { cx } from "#src/ui/className.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { CanvasSheet } from "../canvas/canvasSheet.tsx";
import { Stage } from "../layout/stage.tsx";
import { NoWorkspace } from "./noWorkspace.tsx";
import { ConversationSheet, FilesSheet, SHEET } from "./sheets.tsx";
import { TaskSidebar } from "./taskSidebar.tsx";
import { useRoomForEditor, wideKindOf } from "../layout/useRoomForEditor.ts";
import { useTaskKeys } from "./useTaskKeys.tsx";
import { useRoomStore, useTaskViewMode } from "./viewMode.ts";
import { ViewModeSwitch } from "./viewModeSwitch.tsx";

const AgentChatCapsuleHost = late(async () => ({
  default: (await import("../capsule/agentChatCapsuleHost.tsx")).AgentChatCapsuleHost,
}));

/**
 * The tasks of an organisation, and beside them the one that is open. Behind other pages, and while the window is on its
 * way to another workspace, what is open stays as it is.
 */
export const TaskView = memo(function TaskView({ isInSight }: { isInSight: boolean }) {
  const selected = useSpaceStore((state) => state.selectedSpace);
  const [workspace, setWorkspace] = useState(selected);
  if (selected && selected !== workspace) setWorkspace(selected);
  const activePage = useAppPageStore((state) => state.activePage);
  const page = taskPages().find(({ id }) => id === activePage);
  return (
    <>
      <Activity mode={isInSight ? "visible" : "hidden"}>{SIDEBAR}</Activity>
      <Stage isInSight={isInSight} onWidth={noteRoom}>
        {page && (
          <Activity mode={isInSight ? "visible" : "hidden"}>
            <section className={cx(SHEET, "flex-1")}>
              <ErrorBoundary key={page.id} variant="region">
                <LateParts>
                  <page.Page />
                </LateParts>
              </ErrorBoundary>
            </section>
          </Activity>
        )}
        {!selected && !page && isInSight && (
          <section className={cx(SHEET, "flex-1")}>
            <NoWorkspace />
          </section>
        )}
        {workspace && <Task workspace={workspace} isInSight={isInSight && selected !== null && !page} />}
      </Stage>
    </>
  );
});

/** Always the same element: the long list isn't drawn anew for whoever comes back to it. */
const SIDEBAR = <TaskSidebar />;

/** The width below which neither a conversation nor a file beside it can be read. */
const LEAST_FOR_BOTH_PX = 600;

const noteRoom = (width: number) => useRoomStore.setState({ isNarrow: width < LEAST_FOR_BOTH_PX });

interface TaskProps {
  workspace: SpaceRecord;
  isInSight: boolean;
}

/** A conversation, and beside it what is open in it. */
function Task({ workspace: { id: spaceId, organization_id }, isInSight }: TaskProps) {
  const scopeKey = useChatStore(() => resolveSpaceTabScopeKey(spaceId));
  const mode = useTaskViewMode(scopeKey);
  useTaskKeys(spaceId, scopeKey, mode, isInSight);
  const scope = useTabScope(scopeKey);
  const activeKey = shownKeyOf(scope, false);
  const split = activeKey === null ? undefined : splitOf(scope, activeKey);
  const isPanel = useUIStore((state) => state.chatPosition === "right");
  const isCanvasInSight = isInSight && mode !== "chat-focus";
  const wide = wideKindOf(split ? splitKeys(split) : [activeKey ?? ""]);
  useRoomForEditor(scopeKey, {
    isInSight,
    shown: isCanvasInSight ? wide : undefined,
    isOpen: isCanvasInSight && wideKindOf(scope.order) !== undefined,
  });
  const modeSwitch = useMemo(() => <ViewModeSwitch scopeKey={scopeKey} mode={mode} />, [scopeKey, mode]);
  const conversation = useMemo(
    () => (
      <ChatPanel
        spaceId={spaceId}
        organizationId={organization_id}
        headerActions={mode === "chat-focus" && modeSwitch}
      />
    ),
    [spaceId, organization_id, mode, modeSwitch],
  );
  return (
    <>
      <Activity mode={isInSight ? "visible" : "hidden"}>
        {mode !== "app-focus" && (
          <ConversationSheet isPanel={isPanel && mode === "split"} isNarrow={wide !== undefined}>
            {conversation}
          </ConversationSheet>
        )}
      </Activity>
      <FilesSheet
        isInSight={isCanvasInSight}
        isWide={isPanel || mode === "app-focus"}
        split={split}
        needsWidth={wide !== undefined}
      >
        <CanvasSheet spaceId={spaceId} tabScopeKey={scopeKey} isInSight={isCanvasInSight}>
          {isCanvasInSight && <WorkBranch spaceId={spaceId} tabScopeKey={scopeKey} />}
          {isCanvasInSight && modeSwitch}
        </CanvasSheet>
        {mode === "app-focus" && isInSight && (
          <LateParts>
            <AgentChatCapsuleHost scopeKey={scopeKey} spaceId={spaceId} organizationId={organization_id} />
          </LateParts>
        )}
      </FilesSheet>
    </>
  );
}
