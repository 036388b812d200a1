import { create } from "zustand";
import type { ConfirmOptions, OverlayMessage, OverlayToast } from "#protocol/host/overlay.ts";
import { norvane } from "#src/bridge/host.ts";
import { getMessageController, toast } from "#src/ui/toast.tsx";

export interface Question extends ConfirmOptions {
  requestId: string;
}

/** Questions wait for each other: one dialog at a time. */
export const useQuestions = create<{ questions: readonly Question[] }>()(() => ({ questions: [] }));

/** Takes a message that the main page pushed. */
export function receive(message: OverlayMessage): void {
  switch (message.type) {
    case "toast":
      return showToast(message);
    case "toast-control":
      if (message.action === "update") return showToast(message);
      return getMessageController().destroy(message.action === "destroy" ? message.id : undefined);
    case "confirm":
      return useQuestions.setState(({ questions }) => ({ questions: [...questions, message] }));
    default:
      console.warn(`[Overlay] nothing here shows "${message.type}"`);
  }
}

/** Counts once: a dialog that was confirmed closes as well. */
export function answer(requestId: string, confirmed: boolean): void {
  const { questions } = useQuestions.getState();
  const open = questions.filter((question) => question.requestId !== requestId);
  if (open.length === questions.length) return;
  useQuestions.setState({ questions: open });
  void norvane()?.overlay?.sendConfirmResult?.({ type: "confirm-result", requestId, confirmed });
}

function showToast({ id, variant = "default", title, description, duration }: OverlayToast): void {
  if (variant === "info") toast.info(title, { id, description, duration });
  else toast({ id, variant, title, description, duration });
}
