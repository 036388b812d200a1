/** What the space list asks of the conversations, which stand beside the workspaces in it. */
export interface ConversationsPort {
  getConversations(): readonly { id: string; organization_id?: string }[];
  getUnreadCounts(): Readonly<Record<string, number>>;
  isLoading(): boolean;
  getError(): string | null;
  openIM(): void;
  closeIM(): void;
  setCurrentConversation(conversationId: string | null): void;
  isIMActive(): boolean;
  isContactsViewActive(): boolean;
  getCurrentConversationId(): string | null;
}

let port: ConversationsPort | undefined;

export function fillConversationsPort(owner: ConversationsPort): void {
  port = owner;
}

export const conversations = (): ConversationsPort | undefined => port;
