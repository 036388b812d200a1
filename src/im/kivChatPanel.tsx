import { useEffect } from "react";
import { IMComposer } from "./composer/composer.tsx";
import { IMMessageList } from "./list/messageList.tsx";
import { useConversation, useConversationName } from "./useConversations.ts";
import { useIMStore } from "./useIMStore.ts";

export interface KivChatPanelProps {
  conversationId: string;
  isInSight: boolean;
}

/** One conversation: what was said, and the field for what comes next. */
export function KivChatPanel({ conversationId, isInSight }: KivChatPanelProps) {
  const conversation = useConversation(conversationId);
  const name = useConversationName(conversation);
  useEffect(
    () => (isInSight ? useIMStore.getState().watchConversation(conversationId) : undefined),
    [conversationId, isInSight],
  );
  return (
    <>
      <header className="flex h-10 shrink-0 items-center border-b border-line px-5">
        <h1 className="truncate font-semibold">{name}</h1>
      </header>
      <IMMessageList key={conversationId} conversationId={conversationId} isInSight={isInSight} />
      {conversation?.can_send && (
        <IMComposer key={`composer:${conversationId}`} conversationId={conversationId} />
      )}
    </>
  );
}
