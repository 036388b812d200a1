import { registerNotificationTarget, useNotificationStore } from "./useNotificationStore.ts";

interface ConversationNotice {
  title: string;
  body: string;
  conversationId: string;
  organizationId?: string;
}

/** One operation for each kind of thing that is worth a notification. */
export const notificationEmitter = {
  imMention({ title, body, conversationId, organizationId }: ConversationNotice): void {
    useNotificationStore.getState().add({
      type: "im.mention",
      title,
      body,
      priority: "high",
      target: { type: "im-conversation", id: conversationId, organizationId },
    });
  },

  /** The device on which an agent works has come or gone. */
  agentDevice({ title, agentId }: { title: string; agentId: string }): void {
    useNotificationStore.getState().add({
      type: "agent.device",
      title,
      body: "",
      priority: "normal",
      target: { type: "agent", id: agentId },
    });
  },
};

registerNotificationTarget("im-conversation", async ({ id }) => {
  const { useIMStore } = await import("#src/im/useIMStore.ts");
  useIMStore.getState().openIM();
  useIMStore.getState().setCurrentConversation(id);
});
