import { useState } from "react";
import { useTranslation } from "react-i18next";
import { create } from "zustand";
import { RESOURCE_SHARING, type SharedRole } from "#protocol/api/resource.ts";
import type { ClosedResource } from "#protocol/api/sessionShare.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { listed } from "#src/services/phrases.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useLastGiven } from "#src/ui/useLastGiven.ts";

const log = createLogger("Sharing");
/** How many people the server lets in at once. */
const AT_ONCE = 200;

type Given = SharedRole | "none";

interface Offer {
  /** What is about to go to people who can't open it, and whom its person may let in. */
  resources: readonly ClosedResource[];
  userIds: readonly string[];
  /** What the button says that sends it. */
  confirmText: string;
  role?: SharedRole;
}

interface Question extends Offer {
  answer: (given: Given | null) => void;
}

const useAccessQuestionStore = create<{ question: Question | null }>()(() => ({ question: null }));

registerStoreReset("access-question", useAccessQuestionStore);

export type LetIn = () => Promise<void>;

/**
 * Has its person decide whether people may open what goes to them. Answers how to let them in; nothing when they would
 * rather not send it.
 */
export async function offerAccess(offer: Offer): Promise<LetIn | undefined> {
  const { resources, userIds } = offer;
  const permission = resources.length > 0 && userIds.length > 0 ? await ask(offer) : "none";
  return permission === null ? undefined : () => letIn(offer, permission);
}

async function letIn({ resources, userIds }: Offer, permission: Given): Promise<void> {
  if (permission === "none") return;
  try {
    for (const { type, id } of resources)
      for (let at = 0; at < userIds.length; at += AT_ONCE)
        await apiService.call(RESOURCE_SHARING.INVITE(type, id), {
          body: { user_ids: userIds.slice(at, at + AT_ONCE), permission },
        });
  } catch (error) {
    // it has been sent all the same, and they can ask for access
    log.warn("access could not be given with what was sent:", error);
    toast.error(failureText(error, i18n.t("common:share.dialog.collaborators.inviteFailed", "邀请失败")));
  }
}

function ask(offer: Offer): Promise<Given | null> {
  return new Promise((resolve) => {
    const answer = (given: Given | null) => {
      useAccessQuestionStore.setState(({ question }) =>
        question?.answer === answer ? { question: null } : {},
      );
      resolve(given);
    };
    useAccessQuestionStore.setState({ question: { ...offer, answer } });
  });
}

/** Stands in the window's frame, for all that sends something. */
export function AccessQuestion() {
  const { t } = useTranslation(["kivchat", "common"]);
  const { question } = useAccessQuestionStore();
  const shown = useLastGiven(question);
  const [chosen, setChosen] = useState<{ by: Question; given: Given }>();
  if (!shown) return null;
  const { resources, userIds, confirmText, role = "viewer", answer } = shown;
  const given = chosen?.by === shown ? chosen.given : role;
  const untitled = t("common:share.dialog.untitled", "未命名");
  return (
    <ConfirmDialog
      open={question !== null}
      onOpenChange={(isOpen) => isOpen || answer(null)}
      title={t("cardAccess.title", "让他们打开「{{name}}」？", {
        name: listed(resources.map(({ title }) => title || untitled)),
      })}
      description={t("cardAccess.description", "还无法打开的成员：{{count}} 位", { count: userIds.length })}
      confirmText={confirmText}
      onConfirm={() => answer(given)}
    >
      <SegmentedControl
        aria-label={t("cardAccess.label", "权限")}
        value={given}
        onValueChange={(next) => setChosen({ by: shown, given: next })}
        options={[
          { value: "viewer", label: t("common:share.dialog.permission.viewer") },
          { value: "editor", label: t("common:share.dialog.permission.editor") },
          { value: "none", label: t("cardAccess.none", "不授权") },
        ]}
      />
    </ConfirmDialog>
  );
}
