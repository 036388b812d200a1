import { useTranslation } from "react-i18next";
import { Badge } from "#src/ui/badge.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import type { IMConversation } from "../conversations.ts";
import { useConversationName, useConversations } from "../useConversations.ts";
import { useIMStore } from "../useIMStore.ts";

export function IMConversationList() {
  const { t } = useTranslation("kivchat");
  const conversations = useConversations();
  const isLoading = useIMStore((state) => state.isLoadingConversations);
  if (conversations.length === 0 && !isLoading)
    return <EmptyState title={t("noConversations", "暂无会话")} />;
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      {conversations.map((conversation) => (
        <Row key={conversation.id} conversation={conversation} />
      ))}
    </div>
  );
}

function Row({ conversation }: { conversation: IMConversation }) {
  const { id, unread_count: unread } = conversation;
  const name = useConversationName(conversation);
  const isOpen = useIMStore((state) => state.currentConversationId === id);
  return (
    <SidebarRow
      label={name}
      active={isOpen}
      trailing={unread > 0 && <Badge tone="count">{unread}</Badge>}
      onClick={() => useIMStore.getState().setCurrentConversation(id)}
    />
  );
}
