import { Popover as Primitive, Slot } from "radix-ui";
import {
  type ComponentProps,
  createContext,
  type ReactNode,
  type RefObject,
  use,
  useLayoutEffect,
  useRef,
} from "react";
import { cx } from "./className.ts";
import { OutsideField } from "./field.tsx";
import { exceptOnToasts } from "./overlay/exceptOnToasts.ts";
import { FocusMemory, useFocusReturn } from "./overlay/focusReturn.tsx";
import { FLOATING_BOX } from "./overlay/floatingBox.ts";
import { type Opener, OpenerButton, type OpenerOptions, useOpener } from "./overlay/opener.tsx";
import { StandIn } from "./overlay/standIn.tsx";
import { useOverlayContainer } from "./overlayContainer.tsx";

/** `<Popover><PopoverTrigger><Button/></PopoverTrigger><PopoverContent>…</PopoverContent></Popover>` */
export function Popover({ children, ...rest }: PopoverProps) {
  const opener = useOpener(rest);
  const anchorRef = useRef<Measurable>(null);
  return <PopoverContext value={{ opener, anchorRef }}>{children}</PopoverContext>;
}

interface PopoverProps extends OpenerOptions {
  children: ReactNode;
}

type Measurable = Pick<Element, "getBoundingClientRect">;

const PopoverContext = createContext<{ opener: Opener; anchorRef: RefObject<Measurable | null> } | null>(
  null,
);

interface PopoverAnchorProps {
  /** What the popover opens at, where that isn't the one child. */
  virtualRef?: RefObject<Measurable | null>;
  children?: ReactNode;
}

/** Where the popover opens, if not at its trigger. */
export function PopoverAnchor({ virtualRef, children }: PopoverAnchorProps) {
  const { anchorRef } = use(PopoverContext)!;
  useLayoutEffect(() => {
    if (virtualRef) anchorRef.current = virtualRef.current;
  });
  return virtualRef ? null : (
    <Slot.Root ref={anchorRef as RefObject<HTMLElement | null>}>{children}</Slot.Root>
  );
}

/** Makes its one child, a button, open the popover. */
export function PopoverTrigger(props: ComponentProps<"button">) {
  return <OpenerButton opener={use(PopoverContext)!.opener} aria-haspopup="dialog" {...props} />;
}

/** Makes its one child, a button, close the popover after its own click. */
export function PopoverClose(props: ComponentProps<typeof Primitive.Close>) {
  return <Primitive.Close asChild {...props} />;
}

export interface PopoverContentProps extends ComponentProps<typeof Primitive.Content> {
  /** The element in which the popover opens; without it the overlay container, with nothing at document level. */
  container?: HTMLElement | null;
}

export function PopoverContent(props: PopoverContentProps) {
  const { opener, anchorRef } = use(PopoverContext)!;
  const { isOpen, change, trigger, eventsRef } = opener;
  if (!opener.isAwake) return null;
  const anchor = {
    get current() {
      return anchorRef.current ?? trigger!;
    },
  };
  return (
    <Primitive.Root open={isOpen} onOpenChange={change}>
      <Primitive.Anchor virtualRef={anchor} />
      {trigger && (
        <Primitive.Trigger asChild>
          <StandIn trigger={trigger} eventsRef={eventsRef} />
        </Primitive.Trigger>
      )}
      <Box
        id={opener.contentId}
        aria-labelledby={props["aria-label"] ? undefined : opener.triggerId}
        {...props}
      />
    </Primitive.Root>
  );
}

function Box({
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
  return (
    <Primitive.Portal container={host}>
      <Primitive.Content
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
