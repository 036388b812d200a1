import { Dialog as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { cx } from "../className.ts";
import { OutsideField } from "../field.tsx";
import { useOverlayContainer } from "../overlayContainer.tsx";
import { CloseButton } from "./closeButton.tsx";
import { exceptOnToasts } from "./exceptOnToasts.ts";
import { FocusMemory, useFocusReturn } from "./focusReturn.tsx";
import {
  BACKDROP_MARK,
  closeWhereTheFocusIs,
  DialogLayer,
  exceptBeyond,
  PaneGuard,
  useWasOpen,
} from "./paneDialogs.tsx";
import { useUnreadKeys } from "./unasked.ts";

export interface DialogBoxProps extends ComponentProps<typeof Primitive.Content> {
  /** The element to open in; without it the overlay container, with nothing document level. */
  container?: HTMLElement | null;
  /** Whether the page behind the dialog can be scrolled. */
  disableScrollLock?: boolean;
  /** What the closing cross is called, where "close" does not say enough. */
  closeLabel?: string;
  closeClassName?: string;
  overlayClassName?: string;
}

/** What dialogs and sheets are: a backdrop, and a box that has the focus and a closing cross. Most never open. */
export function DialogBox(props: DialogBoxProps) {
  return useWasOpen() && <Box {...props} />;
}

function Box({
  className,
  children,
  container,
  disableScrollLock = false,
  closeLabel,
  closeClassName,
  overlayClassName,
  onInteractOutside,
  onEscapeKeyDown,
  onOpenAutoFocus,
  onCloseAutoFocus,
  ...rest
}: DialogBoxProps) {
  const pane = useOverlayContainer(container);
  const focusReturn = useFocusReturn(onCloseAutoFocus);
  const { isUnread, ...unreadKeys } = useUnreadKeys(onOpenAutoFocus);
  const position = pane ? "absolute" : "fixed";
  return (
    <DialogLayer pane={pane}>
      {disableScrollLock || pane ? (
        <div
          aria-hidden
          {...{ [BACKDROP_MARK]: "" }}
          // The primitive tells this plain element nothing of closing; the box after it does.
          className={cx(
            BACKDROP,
            position,
            "animate-fade-in has-[+[data-state=closed]]:animate-fade-out",
            overlayClassName,
          )}
        />
      ) : (
        <DialogOverlay className={cx(position, overlayClassName)} />
      )}
      <Primitive.Content
        {...rest}
        {...unreadKeys}
        onInteractOutside={exceptOnToasts(exceptBeyond(pane, onInteractOutside))}
        onEscapeKeyDown={(event) =>
          isUnread() ? event.preventDefault() : closeWhereTheFocusIs(pane, onEscapeKeyDown)(event)
        }
        onCloseAutoFocus={focusReturn.onCloseAutoFocus}
        className={cx(
          position,
          "z-(--layer-dialog) flex flex-col gap-4 border-line bg-raised p-4 text-base text-foreground shadow-floating outline-none",
          className,
        )}
      >
        <FocusMemory goBackRef={focusReturn.goBackRef} />
        <PaneGuard pane={pane}>
          <OutsideField>{children}</OutsideField>
          <CloseButton label={closeLabel} className={closeClassName} />
        </PaneGuard>
      </Primitive.Content>
    </DialogLayer>
  );
}

function DialogOverlay({ className, ...rest }: ComponentProps<typeof Primitive.Overlay>) {
  return (
    <Primitive.Overlay
      {...rest}
      className={cx(
        BACKDROP,
        "fixed data-[state=closed]:animate-fade-out data-[state=open]:animate-fade-in",
        className,
      )}
    />
  );
}

const BACKDROP = "pointer-events-auto inset-0 z-(--layer-dialog) bg-overlay";
