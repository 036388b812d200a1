import { Dialog as Primitive } from "radix-ui";
import type { ComponentProps } from "react";
import { cx } from "./className.ts";
import { DialogOverlay } from "./dialog.tsx";
import { OutsideField } from "./field.tsx";
import { CloseButton } from "./overlay/closeButton.tsx";
import { exceptOnToasts } from "./overlay/exceptOnToasts.ts";
import { FocusMemory, useFocusReturn } from "./overlay/focusReturn.tsx";
import { useOverlayContainer } from "./overlayContainer.tsx";

/** A panel that slides in from an edge. Its header, title and footer are those of the dialog. */
export const Sheet = Primitive.Root;

export interface SheetContentProps extends ComponentProps<typeof Primitive.Content> {
  side?: "left" | "right" | "bottom";
  /** The element to open in; without it the overlay container, with nothing document level. */
  container?: HTMLElement | null;
  closeLabel?: string;
}

export function SheetContent({
  side = "right",
  container,
  closeLabel,
  className,
  children,
  onInteractOutside,
  onCloseAutoFocus,
  ...rest
}: SheetContentProps) {
  const host = useOverlayContainer(container);
  const focusReturn = useFocusReturn(onCloseAutoFocus);
  const position = host ? "absolute" : "fixed";
  return (
    <Primitive.Portal container={host}>
      <DialogOverlay className={position} />
      <Primitive.Content
        {...rest}
        onInteractOutside={exceptOnToasts(onInteractOutside)}
        onCloseAutoFocus={focusReturn.onCloseAutoFocus}
        className={cx(
          position,
          "z-(--layer-dialog) flex flex-col gap-4 border-line bg-raised p-4 text-base text-foreground shadow-floating outline-none",
          SIDES[side],
          className,
        )}
      >
        <FocusMemory goBackRef={focusReturn.goBackRef} />
        <OutsideField>{children}</OutsideField>
        <CloseButton label={closeLabel} />
      </Primitive.Content>
    </Primitive.Portal>
  );
}

const SIDES = {
  left: "inset-y-0 left-0 w-[min(400px,100%)] border-r [--from:-100%_0] data-[state=open]:animate-slide-in data-[state=closed]:animate-slide-out",
  right:
    "inset-y-0 right-0 w-[min(400px,100%)] border-l [--from:100%_0] data-[state=open]:animate-slide-in data-[state=closed]:animate-slide-out",
  bottom:
    "inset-x-0 bottom-0 max-h-[85%] rounded-t-dialog border-t [--from:0_100%] data-[state=open]:animate-slide-in data-[state=closed]:animate-slide-out",
};
