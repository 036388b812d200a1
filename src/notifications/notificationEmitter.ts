import type { MembershipNotice } from "#src/accounts/membershipNotices.ts";
import { useNotificationStore } from "./useNotificationStore.ts";

interface MessageNotice {
  title: string;
  body: string;
  conversationId: string;
  organizationId?: string;
  /** The session of an agent's task, when the notice tells how that went on, and leads there. */
  sessionId?: string | undefined;
}

interface AgentNotice {
  title: string;
  body: string;
  sessionId: string;
  organizationId?: string | undefined;
}

const MESSAGE = "im.message";
const AGENT_WAITING = "agent.hitl.waiting";
const AGENT_ENDED = "agent.run.ended";

/** One operation for each kind of thing that is worth a notification. */
export const notificationEmitter = {
  /** Tells of a message: one notice for each conversation, with its newest words. */
  imMessage({ title, body, conversationId, organizationId, sessionId }: MessageNotice): void {
    const { add, withdraw } = useNotificationStore.getState();
    withdraw(MESSAGE, conversationId);
    add({
      type: sessionId ? "im.agent_task_update" : MESSAGE,
      title,
      body,
      priority: sessionId ? "high" : "normal",
      target: sessionId
        ? { type: "chat-session", id: sessionId, organizationId }
        : { type: "im-conversation", id: conversationId, organizationId },
    });
  },

  /** Takes a notice back, as whoever said its words has recalled or changed them. */
  lastWordsAreGone(conversationId: string): void {
    useNotificationStore.getState().withdraw(MESSAGE, conversationId);
  },

  /** Takes back a conversation's notice: its person has seen it, or can't any more. */
  conversationIsRead(conversationId: string): void {
    const { withdraw, notifications, markRead } = useNotificationStore.getState();
    withdraw(MESSAGE, conversationId);
    // the server keeps these for all devices
    for (const { id, type, metadata } of notifications)
      if (type === "im_mention" && metadata?.["conversation_id"] === conversationId) markRead(id);
  },

  membership({ kind, title, description, organizationId = "" }: MembershipNotice): void {
    useNotificationStore.getState().add({
      type: `membership.${kind}`,
      title,
      body: description,
      priority: "high",
      target: { type: "organization", id: organizationId },
    });
  },

  /** An agent can't go on without the person. */
  agentWaiting({ title, body, sessionId, organizationId }: AgentNotice): void {
    useNotificationStore.getState().add({
      type: AGENT_WAITING,
      title,
      body,
      priority: "high",
      target: { type: "chat-session", id: sessionId, organizationId },
    });
  },

  /** Takes back that an agent waits: it has its answer, or its person has it on screen. */
  agentNoLongerWaits(sessionId: string): void {
    useNotificationStore.getState().withdraw(AGENT_WAITING, sessionId);
  },

  agentEnded({ title, body, sessionId, organizationId }: AgentNotice): void {
    useNotificationStore.getState().add({
      type: AGENT_ENDED,
      title,
      body,
      priority: "normal",
      target: { type: "chat-session", id: sessionId, organizationId },
    });
  },

  /** Takes back that an agent has ended: its person has seen it, or it works on. */
  agentEndIsOld(sessionId: string): void {
    useNotificationStore.getState().withdraw(AGENT_ENDED, sessionId);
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
