import type { MessageCard } from "#protocol/api/im.ts";

export interface SentCard {
  /** Unique: sent again with the same one, it answers the card that stands. `newId()` makes one. */
  ref: string;
  card: MessageCard;
  /** The words below the card. */
  content?: string;
}

/** What areas below the conversations do in them. All join the transaction of their caller. */
export function createConversationDesk() {
  return {
    /**
     * Puts a card into the direct conversation of two people of an organisation, as a message of the first one. Only so
     * do cards of shares and handed-over tasks come into being.
     */
    sendCard: (
      _from: { userId: string; toUserId: string; organizationId: string },
      _card: SentCard,
    ): { conversation_id: string; message_id: number; message_ref: string } => notYet(),
    /** Tells all windows that a card shows something else now. */
    changeCard: (_messageRef: string, _card: MessageCard): void => notYet(),
  };
}

export type ConversationDesk = ReturnType<typeof createConversationDesk>;

function notYet(): never {
  throw new Error("The conversations have not started yet.");
}
