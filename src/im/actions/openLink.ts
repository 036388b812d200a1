import type { MessageCard } from "#protocol/api/im.ts";
import { text } from "#src/bridge/values.ts";
import { serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { driveScopeKey } from "#src/shell/conversationScopes.ts";
import type { IMMessage } from "../model/messages.ts";
import { useIMStore } from "../useIMStore.ts";

/**
 * Opens what a message leads to. A conversation with people has no tabs of its own: documents and files open in the Drive
 * of its organisation, web pages in the person's own browser.
 */
const openLinkOf =
  ({ conversation_id }: Pick<IMMessage, "conversation_id">) =>
  (address: string): void =>
    void openResourceUrlInSpace(address, tabScopeOf(conversation_id));

/** The document or table of a card. */
export const resourceOfCard = ({ type, ...card }: MessageCard) => ({
  type: type === "table" ? ("kivdata" as const) : ("kivdoc" as const),
  id: text(card["resource_id"]) ?? "",
  name: text(card["name"]) ?? "",
});

/** Opens what a card leads to. Who may read that, it says itself when it opens. */
export function openCard(card: MessageCard, message: Pick<IMMessage, "conversation_id">): void {
  const { type, id, name } = resourceOfCard(card);
  openLinkOf(message)(serializeSelfFormat({ type, id, meta: { title: name } }));
}

export function tabScopeOf(conversationId: string): string | null {
  const conversation = useIMStore.getState().conversations.find(({ id }) => id === conversationId);
  return conversation ? driveScopeKey(conversation.organization_id) : null;
}
