import { Slot, Tooltip as Primitive } from "radix-ui";
import {
  createContext,
  type FocusEvent,
  type PointerEvent,
  type ReactNode,
  type SyntheticEvent,
  use,
  useCallback,
  useId,
  useRef,
  useState,
} from "react";
import { cx } from "./className.ts";
import { StandIn, type TriggerEvents } from "./overlay/standIn.tsx";
import { useOverlayContainer } from "./overlayContainer.tsx";

/** Long enough that a pointer passing over a toolbar opens nothing. */
const DELAY_MS = 500;

/**
 * Whoever moves to a control reads what it is. One that only gets the focus back, as after a dialog, says nothing: else
 * the next Escape would go to its tooltip, and not to what people want to leave.
 */
let isMoving = false;
const hearMoves = { capture: true, passive: true };
addEventListener("keydown", ({ key }) => (isMoving = /^(Tab|F6|Home|End|Arrow)/.test(key)), hearMoves);
addEventListener("pointermove", () => (isMoving = true), hearMoves);
addEventListener("pointerdown", () => (isMoving = false), hearMoves);

const HasProvider = createContext(false);

/** Once around a window: from one tooltip to the next there is then no second wait. */
export function TooltipProvider({ children }: { children: ReactNode }) {
  return (
    <HasProvider value={true}>
      <Primitive.Provider delayDuration={DELAY_MS}>{children}</Primitive.Provider>
    </HasProvider>
  );
}

export interface TooltipProps {
  /** The tooltip's words; without any there is no tooltip. */
  content: ReactNode;
  /** The one element that the tooltip explains. */
  children: ReactNode;
  side?: "top" | "right" | "bottom" | "left";
  align?: "start" | "center" | "end";
  sideOffset?: number;
  /** How many milliseconds of hovering it takes until the tooltip shows. */
  delay?: number;
  /** Whether the tooltip may open; false keeps it closed, while the element's own menu is open for example. */
  open?: boolean;
  /** Called when the tooltip wants to open or close; its owner decides through `open`. */
  onOpenChange?: (open: boolean) => void;
  className?: string;
}

/** Most tooltips never show. Until somebody comes to it, the element has only something that wakes the rest. */
export function Tooltip({ content, children, open, onOpenChange, ...rest }: TooltipProps) {
  const id = useId();
  const [explained, setExplained] = useState<Element | null>(null);
  const [isOpen, setOpen] = useState(false);
  const trigger = useRef<TriggerEvents>(null);
  const arrival = useRef<Arrival>(null);
  const isShown = Boolean(content) && (open ?? isOpen);
  const attach = useCallback(
    (element: HTMLElement | null) => {
      // its owner opens it, whoever comes or not
      if (open && element) setExplained(element);
      if (!element || typeof content !== "string" || isDescribed(element) || isSaid(content, element))
        return undefined;
      // words that came only with the tooltip would be said twice: with the control, and as a change of it
      element.setAttribute("aria-description", content);
      return () => element.removeAttribute("aria-description");
    },
    [content, open],
  );
  const change = (next: boolean) => {
    if (next && !isMoving) return;
    setOpen(next);
    onOpenChange?.(next);
  };
  const arrive = (event: Arrival) => {
    setExplained(event.currentTarget);
    if (explained) tell(event);
    else arrival.current = event;
  };
  const tell = (event: SyntheticEvent) => trigger.current?.[event.type]?.(event as never);
  const tellArrival = () => {
    const event = arrival.current;
    arrival.current = null;
    if (event) tell(event);
  };
  const leave = (event: SyntheticEvent) => {
    arrival.current = null;
    tell(event);
  };
  return (
    <>
      <Slot.Root
        ref={attach}
        {...(isShown && typeof content !== "string" && !isDescribed(explained) && { "aria-describedby": id })}
        onPointerMove={arrive}
        onFocus={arrive}
        onPointerLeave={leave}
        onBlur={leave}
        onPointerDown={tell}
        onClick={tell}
      >
        {children}
      </Slot.Root>
      {explained && (
        <Bubble {...rest} id={id} open={isShown} onOpenChange={change} content={content}>
          <StandIn trigger={explained} eventsRef={trigger} onReady={tellArrival} />
        </Bubble>
      )}
    </>
  );
}

/** What an element is called already, a screen reader would else say twice. */
function isSaid(content: string, explained: Element): boolean {
  return Boolean((explained.getAttribute("aria-label") ?? explained.textContent)?.includes(content));
}

const isDescribed = (element: Element | null) => element?.hasAttribute("aria-description") ?? false;

function Bubble({ id, content, children, delay, open, onOpenChange, className, ...position }: BubbleProps) {
  const container = useOverlayContainer();
  const hasProvider = use(HasProvider);
  const tooltip = (
    <Primitive.Root delayDuration={delay} open={open} onOpenChange={onOpenChange}>
      <Primitive.Trigger asChild>{children}</Primitive.Trigger>
      <Primitive.Portal container={container}>
        <Primitive.Content
          id={id}
          sideOffset={6}
          collisionPadding={8}
          {...position}
          className={cx(
            "z-(--layer-menu) max-w-72 rounded-control bg-foreground px-2 py-1 text-sm text-background shadow-raised",
            "pointer-events-none break-words select-none data-[state=closed]:animate-fade-out data-[state=delayed-open]:animate-pop",
            className,
          )}
        >
          {content}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
  return hasProvider ? tooltip : <Primitive.Provider delayDuration={DELAY_MS}>{tooltip}</Primitive.Provider>;
}

interface BubbleProps extends TooltipProps {
  id: string;
}

type Arrival = PointerEvent | FocusEvent;
