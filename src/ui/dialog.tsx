import { Dialog as Primitive } from "radix-ui";
import type { ComponentProps, ReactNode } from "react";
import { cx } from "./className.ts";
import { tabStopsIn } from "./focus.ts";
import { DialogBox, type DialogBoxProps } from "./overlay/dialogBox.tsx";
import { DialogRoot } from "./overlay/paneDialogs.tsx";

export { focusBox, useInPause } from "./overlay/unasked.ts";

/**
 * `<Dialog open onOpenChange><DialogContent><DialogHeader/>…<DialogFooter/></DialogContent></Dialog>`.
 * Every dialog has a `DialogTitle`: it is the name that a screen reader says.
 */
export const Dialog = DialogRoot;

/** Makes its one child, a button, open the dialog. */
export function DialogTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger asChild {...props} />;
}

/** Makes its one child, a button, close the dialog. */
export function DialogClose(props: ComponentProps<typeof Primitive.Close>) {
  return <Primitive.Close asChild {...props} />;
}

export type DialogContentProps = DialogBoxProps;

/** The framed box of a dialog, with its backdrop and the closing cross. */
export function DialogContent({ className, ...rest }: DialogContentProps) {
  return (
    <DialogBox
      {...rest}
      className={cx(
        // the upper edge stays where it is while the content changes
        "inset-x-0 top-[12%] mx-auto h-fit max-h-[min(85vh,88%-1rem)] w-[calc(100%-2rem)] max-w-[512px] overflow-y-auto rounded-dialog border",
        "data-[state=closed]:animate-dialog-out data-[state=open]:animate-dialog-in",
        className,
      )}
    />
  );
}

export interface DialogHeaderProps extends ComponentProps<"div"> {
  /** Stands before title and description, and says at a glance what the dialog is about. */
  icon?: ReactNode;
}

export function DialogHeader({ icon, className, ...rest }: DialogHeaderProps) {
  if (!icon) return <div {...rest} className={cx("flex shrink-0 flex-col gap-1", className)} />;
  return (
    <div className="flex shrink-0 items-start gap-3">
      <span
        aria-hidden
        className="flex size-9 shrink-0 items-center justify-center rounded-card bg-hover text-muted [&_svg]:size-4.5"
      >
        {icon}
      </span>
      <div {...rest} className={cx("min-w-0 flex-1", className)} />
    </div>
  );
}

export function DialogTitle({ className, ...rest }: ComponentProps<typeof Primitive.Title>) {
  return <Primitive.Title {...rest} className={cx("pr-8 text-lg font-semibold text-balance", className)} />;
}

export function DialogDescription({ className, ...rest }: ComponentProps<typeof Primitive.Description>) {
  return <Primitive.Description {...rest} className={cx("text-muted break-words", className)} />;
}

/** The part that scrolls when the dialog is higher than the window; header and footer stay. */
export function DialogScrollBody({ className, ...rest }: Omit<ComponentProps<"div">, "ref">) {
  return (
    <div
      {...rest}
      // at every drawing, since the text may come later
      ref={(body) => {
        letKeysScroll(body);
        keepWidth(body);
      }}
      className={cx(
        "-mx-4 min-h-0 flex-1 scroll-edges overflow-y-auto py-0.5 pr-[calc(--spacing(4)-var(--bar,0px))] pl-4 -outline-offset-2",
        className,
      )}
    />
  );
}

/** Keeps the width of a dialog's fields: with a scrollbar, too, they end where the buttons below do. */
function keepWidth(body: HTMLElement | null): void {
  body?.style.setProperty("--bar", `${body.offsetWidth - body.clientWidth}px`);
}

/** A long text alone has nothing that the tab key reaches: then its box is a stop, and the arrow keys scroll it. */
function letKeysScroll(body: HTMLElement | null): void {
  if (!body) return;
  const isLongText = body.scrollHeight > body.clientHeight && tabStopsIn(body).length === 0;
  if (isLongText) body.tabIndex = 0;
  else body.removeAttribute("tabindex");
}

export function DialogFooter({ className, ...rest }: ComponentProps<"div">) {
  return (
    <div {...rest} className={cx("flex shrink-0 flex-wrap items-center justify-end gap-2", className)} />
  );
}
