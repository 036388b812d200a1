/*
 * Asks, before a card is sent, whether people who can't open its resource should be given access.
 * The sender awaits offerAccess, which has the server name those people and puts a question into a
 * small store; AccessQuestion draws it and answers, and that settles the promise. So
 * AccessQuestion has to be mounted wherever cards are sent, or the sender would go on waiting.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { create } from "zustand";
import { IM, type MessageCard } from "#protocol/api/im.ts";
import { RESOURCE_SHARING, type SharedRole } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { useLastGiven } from "#src/ui/useLastGiven.ts";

const log = createLogger("KivChat");
/** How many people the server lets in at once. */
const AT_ONCE = 200;

/**
 * "none" sends the card without giving access. Backing out is a different answer, null, which
 * stops the sending.
 */
type Given = SharedRole | "none";

interface Question {
  name: string;
  count: number;
  answer: (given: Given | null) => void;
}

/**
 * Holds one question at a time, outside React, so that a plain async function can open the dialog.
 */
const useAccessQuestionStore = create<{ question: Question | null }>()(() => ({ question: null }));

registerStoreReset("im-card-access", useAccessQuestionStore);

interface Readers {
  conversationIds?: readonly string[];
  userIds?: readonly string[];
}

/**
 * Offers access before the card of a document or table goes to people who couldn't open it: its person decides whether
 * they may. False when they would rather not send it.
 */
export async function offerAccess(card: MessageCard, { conversationIds = [], userIds = [] }: Readers) {
  // Cards of other types, or without a string as resource id, are sent without a question.
  const type = card.type === "table" ? "kivdata" : card.type === "document" ? "kivdoc" : undefined;
  const id = card["resource_id"];
  if (!type || typeof id !== "string") return true;
  try {
    const body = {
      resource_type: type,
      resource_id: id,
      conversation_ids: conversationIds,
      user_ids: userIds,
    };
    const { user_ids: outside } = await apiService.call(IM.CARD_ACCESS, { body });
    // Everybody can open it already, so nobody is asked.
    if (outside.length === 0) return true;
    const permission = await ask(String(card["name"] ?? ""), outside.length);
    if (permission === null) return false;
    if (permission !== "none")
      for (let at = 0; at < outside.length; at += AT_ONCE)
        await apiService.call(RESOURCE_SHARING.INVITE(type, id), {
          body: { user_ids: outside.slice(at, at + AT_ONCE), permission },
        });
  } catch (error) {
    // whoever gets the card can still ask for access
    log.warn("access could not be given with a card:", error);
  }
  return true;
}

/**
 * Resolves with the chosen role, with "none", or with null if the dialog is dismissed.
 */
function ask(name: string, count: number): Promise<Given | null> {
  return new Promise((resolve) => {
    const answer = (given: Given | null) => {
      // Clears the store only if this question is still the one in it, recognised by its own
      // answer function; a newer question stays.
      useAccessQuestionStore.setState(({ question }) =>
        question?.answer === answer ? { question: null } : {},
      );
      resolve(given);
    };
    useAccessQuestionStore.setState({ question: { name, count, answer } });
  });
}

/** Stands beside what sends cards, of which there are several. */
export function AccessQuestion() {
  const { t } = useTranslation(["kivchat", "common"]);
  const { question } = useAccessQuestionStore();
  // The words come from here and openness from question itself, so the dialog can be closed while
  // it still has something to show.
  const shown = useLastGiven(question);
  // Begins with viewing. The choice goes out only with the confirm button; closing the dialog
  // answers null whatever is selected.
  const [given, setGiven] = useState<Given>("viewer");
  if (!shown) return null;
  const { name, count, answer } = shown;
  return (
    <ConfirmDialog
      open={question !== null}
      onOpenChange={(isOpen) => isOpen || answer(null)}
      title={t("cardAccess.title", "让他们打开「{{name}}」？", {
        name: name || t("common:share.dialog.untitled", "未命名"),
      })}
      description={t("cardAccess.description", "还无法打开的成员：{{count}} 位", { count })}
      confirmText={t("sendToIMSend", "发送")}
      onConfirm={() => answer(given)}
    >
      <SegmentedControl
        aria-label={t("cardAccess.label", "权限")}
        value={given}
        onValueChange={setGiven}
        options={[
          { value: "viewer", label: t("common:share.dialog.permission.viewer") },
          { value: "editor", label: t("common:share.dialog.permission.editor") },
          { value: "none", label: t("cardAccess.none", "不授权") },
        ]}
      />
    </ConfirmDialog>
  );
}
