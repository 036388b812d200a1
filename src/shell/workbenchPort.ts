/** What lower rooms ask of the window's frame, which fills it in at start. */
export interface WorkbenchPort {
  /** Brings the tabs of this scope into sight, when the person looks at its conversation. */
  revealTabScope(scopeKey: string): void;
  /** Brings the conversation to which this scope belongs into sight, for whoever wants to write in it. */
  revealConversation(scopeKey: string): void;
  /** Takes the person to a conversation with people; false when they aren't in it, or it can't be reached. */
  openMessages(conversationId: string): Promise<boolean>;
}

const port: WorkbenchPort = {
  revealTabScope: () => undefined,
  revealConversation: () => undefined,
  openMessages: () => Promise.resolve(false),
};

export const workbench = (): WorkbenchPort => port;

export function fillWorkbenchPort(owned: WorkbenchPort): void {
  Object.assign(port, owned);
}
