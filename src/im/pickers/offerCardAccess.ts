import { IM, type MessageCard } from "#protocol/api/im.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { offerAccess } from "#src/sharing/offerAccess.tsx";

const log = createLogger("KivChat");

interface Readers {
  conversationIds?: readonly string[];
  userIds?: readonly string[];
}

/** Offers access before the card of a document or table goes to people who couldn't open it. False: don't send it. */
export async function offerCardAccess(card: MessageCard, { conversationIds = [], userIds = [] }: Readers) {
  const type = card.type === "table" ? "kivdata" : card.type === "document" ? "kivdoc" : undefined;
  const id = card["resource_id"];
  if (!type || typeof id !== "string") return true;
  const body = { resource_type: type, resource_id: id, conversation_ids: conversationIds, user_ids: userIds };
  try {
    const { user_ids: outside } = await apiService.call(IM.CARD_ACCESS, { body });
    const letIn = await offerAccess({
      resources: [{ type, id, title: String(card["name"] ?? "") }],
      userIds: outside,
      confirmText: i18n.t("kivchat:sendToIMSend", "发送"),
    });
    await letIn?.();
    return letIn !== undefined;
  } catch (error) {
    // whoever gets the card can still ask for access
    log.warn("who can open a card isn't known:", error);
    return true;
  }
}
