import type { IMPublication } from "#protocol/im.ts";

/** What the conversations' room does with what arrives. It fills this in before it opens the connection. */
export interface IMPort {
  onChatPublication(conversationId: string, publication: IMPublication): void;
  /** What concerns the user, in whatever conversation. */
  onPersonalPublication(publication: IMPublication): void;
  /** A conversation is heard, for the first time or again: what was said before has to be loaded. */
  onChatSubscribed(conversationId: string): void;
  /** Called for the first connection, or after an interruption: nobody has told this window what happened before. */
  onConnected(): void;
}

const port: IMPort = {
  onChatPublication: () => undefined,
  onPersonalPublication: () => undefined,
  onChatSubscribed: () => undefined,
  onConnected: () => undefined,
};

export const imPort = (): IMPort => port;

export function fillIMPort(answers: Partial<IMPort>): void {
  Object.assign(port, answers);
}
