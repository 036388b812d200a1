import { useTranslation } from "react-i18next";
import { create } from "zustand";
import { listed, inSentences } from "#src/services/phrases.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { useLastGiven } from "#src/ui/useLastGiven.ts";
import { projectNameOf } from "./place.ts";

interface Question {
  /** The project whose people will read it. */
  into: string | undefined;
  /** The spaces whose people won't read it any more. */
  outOf: string[];
  answer: (isMeant: boolean) => void;
}

const useReadersQuestionStore = create<{ question: Question | null }>()(() => ({ question: null }));

registerStoreReset("readers-question", useReadersQuestionStore);

/** Whether to move things from these spaces into another one: asks the person where other people read them there. */
export function mayChangeReaders(from: readonly (string | null)[], to: string | null): Promise<boolean> {
  const left = [...new Set(from)].filter((spaceId) => spaceId !== to);
  const into = left.length > 0 ? projectNameOf(to) : undefined;
  const outOf = left.flatMap((spaceId) => projectNameOf(spaceId) ?? []);
  if (into === undefined && outOf.length === 0) return Promise.resolve(true);
  return new Promise((resolve) => {
    const answer = (isMeant: boolean) => {
      useReadersQuestionStore.setState(({ question }) =>
        question?.answer === answer ? { question: null } : {},
      );
      resolve(isMeant);
    };
    useReadersQuestionStore.setState({ question: { into, outOf, answer } });
  });
}

/** Stands in the window's frame, since things are moved from several places. */
export function ReadersQuestion() {
  const { t } = useTranslation("context");
  const { question } = useReadersQuestionStore();
  const shown = useLastGiven(question);
  if (!shown) return null;
  const { into, outOf, answer } = shown;
  return (
    <ConfirmDialog
      open={question !== null}
      onOpenChange={(isOpen) => isOpen || answer(false)}
      title={
        into === undefined
          ? t("readers.takeOut", "移出项目？")
          : t("readers.moveInto", "移到「{{name}}」？", { name: into })
      }
      description={inSentences(
        into !== undefined && t("readers.willRead", "「{{name}}」的所有成员都将能看到。", { name: into }),
        outOf.length > 0 &&
          t("readers.wontRead", "「{{name}}」的其他成员将无法再打开。", { name: listed(outOf) }),
      )}
      confirmText={t("readers.move", "移动")}
      onConfirm={() => answer(true)}
    />
  );
}
