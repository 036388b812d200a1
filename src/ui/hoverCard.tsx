import { HoverCard as Primitive } from "radix-ui";
import type { ReactNode } from "react";
import { cx } from "./className.ts";
import { FLOATING_BOX } from "./overlay/floatingBox.ts";
import { useOverlayContainer } from "./overlayContainer.tsx";

const OPEN_DELAY_MS = 400;
const CLOSE_DELAY_MS = 150;

export interface HoverCardProps {
  /** Drawn only while it is open. */
  content: ReactNode;
  /** The one element that the card belongs to; it takes the focus, so that the keyboard opens the card too. */
  children: ReactNode;
  side?: "top" | "right" | "bottom" | "left";
  align?: "start" | "center" | "end";
  onOpenChange?: (open: boolean) => void;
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
  onOpenChange,
  className,
}: HoverCardProps) {
  return (
    <Primitive.Root openDelay={OPEN_DELAY_MS} closeDelay={CLOSE_DELAY_MS} onOpenChange={onOpenChange}>
      <Primitive.Trigger asChild>{children}</Primitive.Trigger>
      <Primitive.Portal container={useOverlayContainer()}>
        <Primitive.Content
          side={side}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          className={cx(
            FLOATING_BOX,
            "max-h-(--radix-hover-card-content-available-height) w-72 overflow-y-auto p-3",
            className,
          )}
        >
          {content}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
