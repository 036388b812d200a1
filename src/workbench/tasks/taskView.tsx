import { ChatPanel } from "#src/chat/panel/chatPanel.tsx";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { TaskSidebar } from "./taskSidebar.tsx";

/** The tasks of an organisation, and beside them the one that is open. */
export function TaskView() {
  return (
    <>
      <TaskSidebar />
      <main className="flex min-w-0 flex-1 gap-0.5">
        <Conversation />
      </main>
    </>
  );
}

function Conversation() {
  const workspace = useSpaceStore((state) => state.selectedSpace);
  return (
    <section className="flex min-w-0 flex-1 flex-col rounded-tl-sheet bg-surface">
      {workspace && <ChatPanel spaceId={workspace.id} organizationId={workspace.organization_id} />}
    </section>
  );
}
