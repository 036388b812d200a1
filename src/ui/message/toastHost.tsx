/*
 * Draws the controller's messages as cards at the top of the window, and sends what a person does
 * with them back to it. No list is kept here: closing a card or holding it changes the item in the
 * controller, and the change comes back through the subscription as a new render. An action runs
 * first and closes its card afterwards. While the pointer or the focus is on a card, its duration
 * is set to 0 and the real one waits in a ref until it is put back.
 */
import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from "lucide-react";
import {
  cloneElement,
  isValidElement,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useSyncExternalStore,
} from "react";
import { Button } from "../button.tsx";
import { cx } from "../className.ts";
import { typedKey } from "../ime.ts";
import { useKitTexts } from "../kitTexts.ts";
import { TOAST_MARK } from "../overlay/exceptOnToasts.ts";
import { Spinner } from "../progress.tsx";
import { getMessageController, type MessageItem } from "./messageController.ts";
import { useToastKey } from "./toastKey.ts";

/**
 * Taken once at load, so that the host and its cards talk to the same controller in every render.
 */
const controller = getMessageController();

export interface ToastHostProps {
  /** Whether this is the overlay window: it lies over other content and finds its cards by their markers. */
  overlay?: boolean;
  className?: string;
}

/** Draws the page's messages. Each window mounts one. */
export function ToastHost({ overlay = false, className }: ToastHostProps) {
  const t = useKitTexts();
  const host = useRef<HTMLDivElement>(null);
  // Both functions are passed without their object, so they can't rely on `this`. `getItems` has
  // to return the same array until something changes, or React would render again and again.
  const items = useSyncExternalStore(controller.subscribe, controller.getItems);
  // The hook puts its listeners on this element in an effect, so the div has to be there even with
  // no messages.
  useToastKey(host);
  return (
    // Always there, and marked: an open dialog hides the rest of the page from screen readers, but not this.
    <div
      ref={host}
      role={items.length > 0 ? "region" : undefined}
      aria-label={items.length > 0 ? t("toast.region") : undefined}
      data-radix-aria-hidden-exclude=""
      {...{ [TOAST_MARK]: "" }}
      data-overlay-toast-viewport={overlay || undefined}
      className={cx(
        "pointer-events-none fixed top-0 z-(--layer-toast) flex -translate-x-1/2 flex-col gap-2 not-empty:p-3",
        "w-(--width) [-webkit-app-region:no-drag] [--width:min(420px,100vw,var(--norvane-toast-viewport-width,100vw))]",
        // beside a sheet, whose title they would hide
        "left-[max(var(--width)/2,min(var(--norvane-toast-viewport-center-x,50vw),100vw-var(--norvane-toast-clear,0px)-var(--width)/2))]",
        className,
      )}
    >
      {items.map((item) => (
        <ToastCard key={item.key} item={item} overlay={overlay} />
      ))}
    </div>
  );
}

function ToastCard({ item, overlay }: { item: MessageItem; overlay: boolean }) {
  const t = useKitTexts();
  // A type without an entry in `LOOKS` is drawn as "info".
  const look = LOOKS[item.type] ?? LOOKS.info!;
  const close = () => controller.destroy(item.key);
  const attention = useAttention(item, close);
  // The host lets clicks through to the page, and only an open card takes them back. A closed item
  // that is still in the list plays its way out and no longer catches the pointer.
  return (
    <div
      role="status"
      aria-live="polite"
      data-state={item.open ? "open" : "closed"}
      data-overlay-track={overlay || undefined}
      {...attention}
      className={cx(
        "flex items-start gap-2.5 rounded-card border border-line bg-raised py-2.5 pr-2 pl-3 text-foreground shadow-floating",
        "data-[state=closed]:animate-toast-out data-[state=open]:pointer-events-auto data-[state=open]:animate-toast-in",
      )}
    >
      <span className={cx("flex h-5 items-center", look.className)}>{look.icon}</span>
      {/* a text that needs the whole width has its action below it */}
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-3 gap-y-1.5">
        <div className="min-w-0 flex-auto [overflow-wrap:anywhere]">
          {isShowable(item.content) && (
            <div className={cx(isShowable(item.description) && "font-semibold")}>{item.content}</div>
          )}
          {isShowable(item.description) && <div className="text-sm text-muted">{item.description}</div>}
        </div>
        <ToastActionSlot action={item.action} close={close} />
      </div>
      <button
        type="button"
        aria-label={t("toast.close")}
        onClick={close}
        className="-my-0.5 flex size-6 shrink-0 items-center justify-center rounded-control text-muted hover:bg-hover hover:text-foreground"
      >
        <X size={14} aria-hidden />
      </button>
    </div>
  );
}

/** The message closes after its action, also when the action fails. */
function ToastActionSlot({ action, close }: { action: MessageItem["action"]; close: () => void }) {
  if (!action) return null;
  // Elements have to be told apart first: what follows reads `label` and `onClick` from a plain
  // object.
  if (isValidElement(action))
    return <span className="flex shrink-0">{closingAfterClick(action, close)}</span>;
  const { label, altText, onClick } = action;
  // A bare string such as "Undo" has neither field, so it draws nothing.
  if (typeof label !== "string" || typeof onClick !== "function") return null;
  return (
    <Button
      size="small"
      variant="link"
      className="px-0"
      aria-label={altText ?? label}
      onClick={() => thenClose(onClick, close)}
    >
      {label}
    </Button>
  );
}

/**
 * An element without an `onClick` of its own is returned as it is, and a click on it leaves the
 * message open.
 */
function closingAfterClick(action: ReactElement, close: () => void): ReactElement {
  const { onClick } = action.props as { onClick?: (event: unknown) => void };
  if (typeof onClick !== "function") return action;
  return cloneElement(action as ReactElement<{ onClick: typeof onClick }>, {
    onClick: (event) => thenClose(() => onClick(event), close),
  });
}

/**
 * An error from `run` still reaches the caller after the close. A promise is not waited for: the
 * card closes as soon as `run` returns.
 */
function thenClose(run: () => void, close: () => void): void {
  try {
    run();
  } finally {
    close();
  }
}

/** Keeps a message while the pointer or the focus is on it: its time starts again afterwards. */
function useAttention({ key, open, duration }: MessageItem, close: () => void) {
  const isWatched = useRef(false);
  // The duration to put back, in a ref since no drawing depends on it; 0 means that nothing is
  // held.
  const later = useRef(0);
  const hold = () => {
    isWatched.current = true;
    // A second hold, such as focus after the pointer, finds duration 0 and stops here; otherwise
    // it would overwrite the remembered time with 0.
    if (!open || duration === 0) return;
    later.current = duration;
    controller.update({ key, duration: 0 });
  };
  const release = () => {
    isWatched.current = false;
    // With 5000 held, leaving sets 5000 again. A message that had no time limit from the start has
    // 0 in `later` and stays without one.
    if (later.current && duration === 0) controller.update({ key, duration: later.current });
    later.current = 0;
  };
  // what "Saving" has turned into is read as well
  const holdNew = useEffectEvent(() => {
    if (isWatched.current) hold();
  });
  // Runs when the duration changes under a resting pointer: 0 turned into 3000 is held at once,
  // with 3000 remembered. The hold's own change to 0 runs it again, but ends at the check in
  // `hold`.
  useEffect(() => holdNew(), [duration]);
  const closeOnEscape = (event: KeyboardEvent) => {
    if (typedKey(event) === "Escape") close();
  };
  // React's focus, blur and key events bubble, so those of the buttons inside the card arrive here
  // too.
  return {
    onPointerEnter: hold,
    onPointerLeave: release,
    onFocus: hold,
    onBlur: release,
    onKeyDown: closeOnEscape,
  };
}

/**
 * The number 0 counts as content; an empty string, null, booleans and arrays don't.
 */
function isShowable(content: ReactNode): boolean {
  return (
    (typeof content === "string" && content !== "") || typeof content === "number" || isValidElement(content)
  );
}

const LOOKS: Record<string, { icon: ReactNode; className: string }> = {
  info: { icon: <Info size={16} />, className: "text-muted" },
  loading: { icon: <Spinner />, className: "text-muted" },
  success: { icon: <CircleCheck size={16} />, className: "text-success" },
  warning: { icon: <TriangleAlert size={16} />, className: "text-warning" },
  error: { icon: <CircleAlert size={16} />, className: "text-danger" },
};
