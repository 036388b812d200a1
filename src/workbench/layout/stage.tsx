import { type ReactNode, useCallback } from "react";
import { behind } from "#src/ui/behind.ts";
import { cx } from "#src/ui/className.ts";
import { useToastCenter } from "./useToastCenter.ts";

interface StageProps {
  isInSight: boolean;
  /** Told how wide it is, one and the same function at every drawing. */
  onWidth?: (width: number) => void;
  /** The sheets that stand on the stage. */
  children: ReactNode;
}

/** The room beside the sidebar. Out of sight, what stands in it lives on. */
export function Stage({ isInSight, onWidth, children }: StageProps) {
  const toastCenter = useToastCenter();
  const main = useCallback(
    (element: HTMLElement | null) => {
      if (!element) return undefined;
      toastCenter(element);
      const observer = new ResizeObserver(() => {
        const { offsetLeft, offsetWidth, style } = element;
        onWidth?.(offsetWidth);
        style.setProperty("--seen-left", `${offsetLeft}px`);
        style.setProperty("--seen-width", `${offsetWidth}px`);
      });
      observer.observe(element);
      return () => {
        toastCenter(null);
        observer.disconnect();
      };
    },
    [toastCenter, onWidth],
  );
  return (
    <main
      ref={isInSight ? main : undefined}
      {...behind(!isInSight)}
      className={cx("flex min-w-0 gap-0.5", isInSight ? "relative flex-1" : BEHIND)}
    >
      {children}
    </main>
  );
}

/** Places what is out of sight where it was seen last, and as wide: a terminal would wrap its lines anew. */
const BEHIND = "absolute inset-y-0 left-[var(--seen-left,0px)] w-[var(--seen-width,100%)]";
