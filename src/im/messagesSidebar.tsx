import { ConnectionStrip } from "./connectionStrip.tsx";
import { IMConversationList } from "./sidebar/conversationList.tsx";

/** Left of a conversation: all of them, and what finds one. */
export function MessagesSidebar() {
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-1 px-2 pt-1">
      <ConnectionStrip />
      <IMConversationList />
    </div>
  );
}
