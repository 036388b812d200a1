/*
 * Turns a press into a direct conversation: it resolves whether the peer may be written to, lets a
 * decision function choose between creating and refusing, and then acts on that or shows a toast.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { useIMStore } from "../useIMStore.ts";
import {
  decideDirectMessageAction,
  type DirectMessagePeer,
  resolveDirectMessageEligibility,
} from "./directMessage.ts";

const log = createLogger("KivChat");

/** Opens the conversation with somebody, or says why there can be none. */
export function useDirectMessage() {
  const { t } = useTranslation("kivchat");
  const [isOpening, setOpening] = useState(false);
  async function openDirectMessage(peer: DirectMessagePeer): Promise<void> {
    // Drops a second press while the first is still on its way.
    if (isOpening) return;
    setOpening(true);
    try {
      const eligibility = await resolveDirectMessageEligibility(peer);
      const action = decideDirectMessageAction(peer.organizationId, peer.userId, eligibility);
      // A refusal is an ordinary outcome with its own message key; only thrown errors reach the
      // catch below and its general text.
      if (action.type === "create") await useIMStore.getState().createConversationAndActivate(action.input);
      else toast({ title: t(action.messageKey), variant: "destructive" });
    } catch (error) {
      log.error("start DM from contact card failed:", error);
      toast({ title: t("contactCardDMFailed", "无法打开私信"), variant: "destructive" });
    } finally {
      // Runs after success, refusal and failure alike, or the button would go on loading.
      setOpening(false);
    }
  }
  return { openDirectMessage, isOpening };
}
