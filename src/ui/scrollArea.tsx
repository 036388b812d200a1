import type { ComponentProps } from "react";
import { cx } from "./className.ts";

export interface ScrollAreaProps extends ComponentProps<"div"> {
  /** Whether the area scrolls sideways, too, for what cannot wrap. */
  horizontal?: boolean;
}

/** A box that takes the room it gets and scrolls what does not fit. */
export function ScrollArea({ horizontal = false, className, ...rest }: ScrollAreaProps) {
  return (
    <div
      {...rest}
      className={cx(
        "min-h-0 min-w-0 overflow-y-auto -outline-offset-2",
        horizontal ? "overflow-x-auto" : "overflow-x-hidden",
        className,
      )}
    />
  );
}
