import { Tooltip as Primitive } from "radix-ui";
import { createContext, type ReactNode, use, useState } from "react";
import { cx } from "./className.ts";
import { useOverlayContainer } from "./overlayContainer.tsx";

/** Long enough that a pointer passing over a toolbar opens nothing. */
const DELAY_MS = 500;

/**
 * Whoever moves to a control reads what it is. One that only gets the focus back, as after a dialog, says nothing: else the
 * next Escape would go to its tooltip, and not to what people want to leave.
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
  /** Nothing to say, no tooltip. */
  content: ReactNode;
  /** The one element that the tooltip explains. */
  children: ReactNode;
  side?: "top" | "right" | "bottom" | "left";
  align?: "start" | "center" | "end";
  sideOffset?: number;
  /** Milliseconds of hovering until it shows. */
  delay?: number;
  /** False keeps it closed, while the element's own menu is open for example. */
  open?: boolean;
  /** Asked to open or close; its owner decides through `open`. */
  onOpenChange?: (open: boolean) => void;
  className?: string;
}

export function Tooltip({
  content,
  children,
  delay,
  open,
  onOpenChange,
  className,
  ...position
}: TooltipProps) {
  const container = useOverlayContainer();
  const hasProvider = use(HasProvider);
  const [isOpen, setOpen] = useState(false);
  const change = (next: boolean) => {
    if (next && !isMoving) return;
    setOpen(next);
    onOpenChange?.(next);
  };
  const tooltip = (
    <Primitive.Root delayDuration={delay} open={content ? (open ?? isOpen) : false} onOpenChange={change}>
      <Primitive.Trigger asChild>{children}</Primitive.Trigger>
      <Primitive.Portal container={container}>
        <Primitive.Content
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
