import type { IMMessage } from "../model/messages.ts";
import { useIMStore } from "../useIMStore.ts";

/** The agent that wrote a message, as a member of the conversation. */
export const useAgentMember = ({ conversation_id, sender_id }: IMMessage) =>
  useIMStore(({ conversationMembers }) =>
    conversationMembers[conversation_id]?.find(({ agent_id }) => agent_id === sender_id),
  );
