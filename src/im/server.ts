import type { AgentReplyEvent } from "./agentReply.ts";
import type { IMConversation, IMMessage } from "./messages.ts";

/** What the conversations ask of the server that keeps them. */
export interface IMServer {
  listConversations(organizationId: string): Promise<IMConversation[]>;
  getConversation(conversationId: string): Promise<IMConversation>;
  /** One page, the newest without a cursor. */
  listMessages(conversationId: string, cursor?: number): Promise<IMMessage[]>;
  listAgentReplies(conversationId: string): Promise<(AgentReplyEvent & { status?: string })[]>;
  markRead(conversationId: string, message: IMMessage | undefined): Promise<void>;
}

let server: IMServer | undefined;

/** Without a server the conversations hold what is pushed to them. */
export function setIMServer(next: IMServer): void {
  server = next;
}

export const imServer = (): IMServer | undefined => server;
