/*
 * Gives out handles for messages in the controller, and uses one to let a single message follow a
 * promise. A handle holds only the key, so every change or close goes through the controller.
 */
import type { ReactNode } from "react";
import { getMessageController, type MessageController, type MessageOptions } from "./messageController.ts";

export interface MessageHandle {
  key: string;
  update: (options: MessageOptions) => MessageHandle;
  destroy: () => void;
  dismiss: () => void;
}

export interface MessageTransport {
  open: (options: MessageOptions) => MessageHandle;
  update: (key: string, options: MessageOptions) => MessageHandle | undefined;
  destroy: (key?: string) => void;
}

/** Messages of this page, each with a handle to change or close it. */
export function createLocalMessageTransport(
  controller: MessageController = getMessageController(),
): MessageTransport {
  const handleOf = (key: string): MessageHandle => {
    const close = () => controller.destroy(key);
    return {
      key,
      // When the update finds no message, the caller still gets a handle for the same key, so
      // calls can be chained without a check.
      update: (options) => transport.update(key, options) ?? handleOf(key),
      destroy: close,
      dismiss: close,
    };
  };
  const transport: MessageTransport = {
    open: (options) => handleOf(controller.open(options).key),
    // Passes on these five fields by name; anything else in the options is dropped, and the key is
    // always the one given as argument.
    update(key, { type, content, description, duration, action }) {
      const item = controller.update({ key, type, content, description, duration, action });
      return item && handleOf(item.key);
    },
    destroy: (key) => controller.destroy(key),
  };
  return transport;
}

export interface LoadingTexts<Result> {
  loading: ReactNode;
  success: ReactNode | ((result: Result) => ReactNode);
  error: ReactNode | ((failure: unknown) => ReactNode);
}

/** Shows one message that follows the work: loading, then how it ended. Answers or fails as the work does. */
export async function runWithLoadingMessage<Result>(
  work: Promise<Result> | (() => Promise<Result>),
  texts: LoadingTexts<Result>,
): Promise<Result> {
  // Duration 0, as the work may take any length of time.
  const handle = createLocalMessageTransport().open({ type: "loading", content: texts.loading, duration: 0 });
  try {
    // Called inside the `try`, so that a function that throws before it returns a promise also
    // turns the message into an error.
    const result = await (typeof work === "function" ? work() : work);
    const content = typeof texts.success === "function" ? texts.success(result) : texts.success;
    handle.update({ type: "success", content });
    return result;
  } catch (failure) {
    const content = typeof texts.error === "function" ? texts.error(failure) : texts.error;
    handle.update({ type: "error", content });
    throw failure;
  }
}
