import { create } from "zustand";
import type { ConfirmOptions, OverlayMessage, OverlayToast } from "#protocol/host/overlay.ts";
import { norvane } from "#src/bridge/host.ts";
import { getMessageController, type MessageOptions } from "#src/ui/toast.tsx";

export interface Question extends ConfirmOptions {
  requestId: string;
}

/** Questions for the person, which wait for each other: one dialog at a time. */
export const useQuestions = create<{ questions: readonly Question[] }>()(() => ({ questions: [] }));

/** Takes a message that the main page pushed. */
export function receive(message: OverlayMessage): void {
  switch (message.type) {
    case "toast":
      return void getMessageController().open({ key: message.id, ...fieldsOf(message) });
    case "toast-control":
      return controlToasts(message);
    case "confirm":
      return useQuestions.setState(({ questions }) => ({ questions: [...questions, message] }));
    case "confirm-settled":
      return answer(message.requestId, message.confirmed);
  }
}

/** Answers a question, once: a dialog that was confirmed closes as well. */
export function answer(requestId: string, confirmed: boolean): void {
  const { questions } = useQuestions.getState();
  const open = questions.filter((question) => question.requestId !== requestId);
  if (open.length === questions.length) return;
  useQuestions.setState({ questions: open });
  void norvane()?.overlay?.sendConfirmResult?.({ type: "confirm-result", requestId, confirmed });
}

type ToastControl = Extract<OverlayMessage, { type: "toast-control" }>;

function controlToasts({ action, id, ...changes }: ToastControl): void {
  const toasts = getMessageController();
  if (action === "destroy-all") return toasts.destroy();
  if (!id) return;
  if (action === "destroy") return toasts.destroy(id);
  const options = { key: id, ...fieldsOf(changes) };
  if (!toasts.update(options)) toasts.open(options);
}

const TYPES = {
  default: "info",
  info: "info",
  success: "success",
  warning: "warning",
  destructive: "error",
} as const;

/** The fields that a message names: the rest of a toast that is shown stays. */
function fieldsOf(toast: Omit<OverlayToast, "id">): MessageOptions {
  const { variant, title, description, duration, action } = toast;
  const fields = { type: variant && TYPES[variant], content: title, description, duration, action };
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}
