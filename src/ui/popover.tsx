import { Popover as Primitive } from "radix-ui";
import { type ComponentProps, createContext, use, useId } from "react";
import { cx } from "./className.ts";
import { OutsideField } from "./field.tsx";
import { exceptOnToasts } from "./overlay/exceptOnToasts.ts";
import { FocusMemory, useFocusReturn } from "./overlay/focusReturn.tsx";
import { FLOATING_BOX } from "./overlay/floatingBox.ts";
import { useOverlayContainer } from "./overlayContainer.tsx";

/** `<Popover><PopoverTrigger><Button/></PopoverTrigger><PopoverContent>…</PopoverContent></Popover>` */
export function Popover(props: ComponentProps<typeof Primitive.Root>) {
  return (
    <OpenerId value={useId()}>
      <Primitive.Root {...props} />
    </OpenerId>
  );
}
export const PopoverAnchor = Primitive.Anchor;

/** The id of the button after which a popover without a name of its own is called. */
const OpenerId = createContext<string | undefined>(undefined);

/** Makes its one child, a button, open the popover. */
export function PopoverTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger asChild id={use(OpenerId)} {...props} />;
}

/** Makes its one child, a button, close the popover after its own click. */
export function PopoverClose(props: ComponentProps<typeof Primitive.Close>) {
  return <Primitive.Close asChild {...props} />;
}

export interface PopoverContentProps extends ComponentProps<typeof Primitive.Content> {
  /** The element in which the popover opens; without it the overlay container, with nothing at document level. */
  container?: HTMLElement | null;
}

export function PopoverContent({
  container,
  className,
  align = "start",
  children,
  onInteractOutside,
  onCloseAutoFocus,
  ...rest
}: PopoverContentProps) {
  const host = useOverlayContainer(container);
  const focusReturn = useFocusReturn(onCloseAutoFocus);
  const openerId = use(OpenerId);
  return (
    <Primitive.Portal container={host}>
      <Primitive.Content
        aria-labelledby={rest["aria-label"] ? undefined : openerId}
        align={align}
        sideOffset={4}
        collisionPadding={8}
        {...rest}
        onInteractOutside={exceptOnToasts(onInteractOutside)}
        onCloseAutoFocus={focusReturn.onCloseAutoFocus}
        className={cx(
          FLOATING_BOX,
          "max-h-(--radix-popover-content-available-height) w-64 overflow-y-auto p-3",
          className,
        )}
      >
        <FocusMemory goBackRef={focusReturn.goBackRef} />
        <OutsideField>{children}</OutsideField>
      </Primitive.Content>
    </Primitive.Portal>
  );
}
