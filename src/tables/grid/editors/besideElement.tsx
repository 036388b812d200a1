import { autoUpdate, flip, offset, type Placement, shift, useFloating } from "@floating-ui/react-dom";
import { type ComponentProps, useEffect, useLayoutEffect } from "react";
import { createPortal } from "react-dom";
import { cx } from "#src/ui/className.ts";
import { useOverlayContainer } from "#src/ui/overlayContainer.tsx";

interface BesideElementProps extends ComponentProps<"div"> {
  element: HTMLElement;
  placement?: Placement;
  /** Elements move with the grid, of which the browser tells nothing. */
  follow?: (listener: () => void) => () => void;
}

/**
 * Shows something below an element of the grid or wherever else beside it there is room, also beyond the grid's own
 * edges.
 */
export function BesideElement({
  element,
  placement = "bottom-start",
  follow,
  className,
  style,
  ...rest
}: BesideElementProps) {
  const container = useOverlayContainer();
  const { refs, floatingStyles, update } = useFloating({
    placement,
    strategy: "fixed",
    middleware: [offset(4), flip({ padding: 8 }), shift({ padding: 8 })],
    whileElementsMounted: autoUpdate,
  });
  useLayoutEffect(() => refs.setReference(element), [refs, element]);
  useEffect(() => follow?.(update), [follow, update]);
  return createPortal(
    <div
      {...rest}
      ref={refs.setFloating}
      style={{ ...floatingStyles, ...style }}
      className={cx(
        "z-(--layer-menu) max-w-[calc(100vw-16px)] rounded-card border border-line bg-raised text-base text-foreground shadow-floating",
        className,
      )}
    />,
    container ?? document.body,
  );
}
