import type { ComponentProps, ReactNode } from "react";
import { Button } from "./button.tsx";
import { cx } from "./className.ts";
import type { MessageItem, MessageOptions, MessageType } from "./message/messageController.ts";
import { showSystemNotice } from "./systemNotice.ts";
import { createLocalMessageTransport, type MessageHandle } from "./message/transport.ts";

export { getMessageController, type MessageOptions } from "./message/messageController.ts";
export { placeToasts } from "./message/placeToasts.ts";
export { ToastHost } from "./message/toastHost.tsx";
export {
  createLocalMessageTransport,
  type MessageHandle,
  runWithLoadingMessage,
} from "./message/transport.ts";

export interface ToastOptions {
  /** The heading. */
  title?: ReactNode;
  /** The second line. */
  description?: ReactNode;
  variant?: "default" | "success" | "warning" | "destructive";
  /** How long the toast stays, in milliseconds; 0 or `Infinity` keeps it until it is closed. */
  duration?: number;
  /** A `ToastAction`, or what to make one of. */
  action?: MessageItem["action"];
  /** A second toast with the id of one that is shown takes its place. */
  id?: string;
  /**
   * Whether the operating system tells of it as well while the person is in another window, for work that takes its
   * time.
   */
  preferNative?: boolean;
}

const transport = createLocalMessageTransport();

/** `toast({ title, variant: "destructive" })`, or short: `toast.success("Saved")`. */
export function toast({
  title: content,
  description,
  variant = "default",
  duration,
  action,
  id,
  preferNative = false,
}: ToastOptions): MessageHandle {
  const handle = transport.open({ key: id, type: TYPES[variant], content, description, duration, action });
  if (preferNative) void showSystemNotice({ key: handle.key, content, description });
  return handle;
}

toast.info = typed("info");
toast.success = typed("success");
toast.warning = typed("warning");
toast.error = typed("error");

type TypedToastOptions = Omit<ToastOptions, "variant" | "preferNative">;

function typed(type: MessageType) {
  return (text: ReactNode, { id, title, description, ...options }: TypedToastOptions = {}) =>
    transport.open({
      ...options,
      key: id,
      type,
      content: title ?? text,
      // a title takes the heading; the text then moves below it
      description: description ?? (title === undefined ? undefined : text),
    });
}

type MessageCall = (message: string | MessageOptions) => MessageHandle;

/** Status messages by key: `message.loading("Saving")` gives a handle whose `destroy` closes it. */
export const message = {
  info: opened("info"),
  success: opened("success"),
  warning: opened("warning"),
  error: opened("error"),
  loading: opened("loading"),
  destroy: transport.destroy,
};

function opened(type: MessageType): MessageCall {
  return (given) => transport.open({ ...(typeof given === "string" ? { content: given } : given), type });
}

export interface ToastActionProps extends ComponentProps<"button"> {
  /** What a screen reader says instead of the label. */
  altText?: string;
}

/** The one button of a toast; the toast closes after it. */
export function ToastAction({ altText, ...rest }: ToastActionProps) {
  return (
    <Button
      size="small"
      variant="link"
      aria-label={altText}
      {...rest}
      className={cx("px-0", rest.className)}
    />
  );
}

const TYPES = { default: "info", success: "success", warning: "warning", destructive: "error" } as const;
