import { Popover as Primitive, Slot } from "radix-ui";
import {
  type FocusEvent,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from "react";
import { cx } from "./className.ts";
import { FLOATING_BOX } from "./overlay/floatingBox.ts";
import { useOverlayContainer } from "./overlayContainer.tsx";

const OPEN_DELAY_MS = 400;
/** How long the card stays behind the pointer: long enough to reach it. */
const CLOSE_DELAY_MS = 150;

export interface HoverCardProps {
  /** What stands in the card, drawn only while it is open. */
  content: ReactNode;
  /** The one element that the card belongs to; it takes the focus, so that the keyboard opens the card too. */
  children: ReactNode;
  side?: "top" | "right" | "bottom" | "left";
  align?: "start" | "center" | "end";
  onOpen?: () => void;
  className?: string;
}

/**
 * A look at something without going there: a person, the lines around a match. The pointer can move into it, but
 * nothing may stand in it alone. For a sentence take `Tooltip`.
 */
export function HoverCard({
  content,
  children,
  side = "bottom",
  align = "start",
  onOpen,
  className,
}: HoverCardProps) {
  const { isOpen, close, ownEvents, cardEvents } = useHover(onOpen);
  const container = useOverlayContainer();
  const anchor = useRef<HTMLElement>(null);
  // long lists have hundreds of them, of which few ever open
  const [wasOpen, setWasOpen] = useState(false);
  if (isOpen && !wasOpen) setWasOpen(true);
  return (
    <>
      <Slot.Root ref={anchor} {...ownEvents}>
        {children}
      </Slot.Root>
      {wasOpen && (
        <Primitive.Root open={isOpen} onOpenChange={close}>
          <Primitive.Anchor virtualRef={anchor as RefObject<HTMLElement>} />
          <Primitive.Portal container={container}>
            <Primitive.Content
              {...cardEvents}
              role={undefined}
              side={side}
              align={align}
              sideOffset={4}
              collisionPadding={8}
              // whoever looks at it goes on where they are
              onOpenAutoFocus={stay}
              onCloseAutoFocus={stay}
              onFocusOutside={stay}
              className={cx(
                FLOATING_BOX,
                "max-h-(--radix-popover-content-available-height) w-72 overflow-y-auto p-3",
                className,
              )}
            >
              {content}
            </Primitive.Content>
          </Primitive.Portal>
        </Primitive.Root>
      )}
    </>
  );
}

const stay = (event: Event) => event.preventDefault();

/**
 * Opens a card only for a pointer that moves: what appears or scrolls under a resting one opens none. Whoever presses
 * or types is at work, and the card would lie over that; it comes again when the pointer does.
 */
function useHover(onOpen: HoverCardProps["onOpen"]) {
  const [isOpen, setOpen] = useState(false);
  /** Whether it was asked already in this visit of the pointer or the focus. */
  const isAsked = useRef(false);
  const change = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(change.current), []);

  const ask = () => {
    if (isAsked.current) return;
    isAsked.current = true;
    clearTimeout(change.current);
    if (isOpen) return;
    change.current = setTimeout(() => {
      setOpen(true);
      onOpen?.();
    }, OPEN_DELAY_MS);
  };
  const leave = () => {
    isAsked.current = false;
    clearTimeout(change.current);
    change.current = setTimeout(() => setOpen(false), CLOSE_DELAY_MS);
  };
  const close = () => {
    clearTimeout(change.current);
    setOpen(false);
  };

  useEffect(() => {
    if (!isOpen) return undefined;
    const listen = (event: KeyboardEvent) => {
      // Ctrl+C copies some of it
      if (!event.ctrlKey && !event.metaKey) setOpen(false);
    };
    window.addEventListener("keydown", listen, true);
    return () => window.removeEventListener("keydown", listen, true);
  }, [isOpen]);

  return {
    isOpen,
    close,
    ownEvents: {
      onPointerMove: ({ pointerType }: PointerEvent) => {
        if (pointerType !== "touch") ask();
      },
      onPointerLeave: leave,
      onPointerDown: () => {
        isAsked.current = true;
        close();
      },
      onFocus: ({ target }: FocusEvent) => {
        if (target.matches(":focus-visible")) ask();
      },
      onBlur: leave,
    },
    cardEvents: {
      onPointerEnter: () => clearTimeout(change.current),
      onPointerLeave: ({ currentTarget }: PointerEvent) => {
        if (!holdsSelection(currentTarget)) leave();
      },
    },
  };
}

/** Whether somebody is about to copy some of a card. */
function holdsSelection(card: Element): boolean {
  const selection = getSelection();
  return selection?.isCollapsed === false && card.contains(selection.anchorNode);
}
