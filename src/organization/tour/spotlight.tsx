import { type ReactNode, useSyncExternalStore } from "react";
import { createPortal } from "react-dom";
import { CARD_WIDTH, placeOnboardingCard } from "./placement.ts";
import type { Box } from "./targets.ts";

/** How far the tour's frame stands off its element, in pixels. */
const FRAME_GAP = 5;

/** Lights up the element and puts the card beside it. Only the card takes clicks: the page goes on working. */
export function Spotlight({ box, children }: { box: Box | null; children: ReactNode }) {
  const place = placeOnboardingCard(box, useWindowSize());
  return createPortal(
    <div className="pointer-events-none fixed inset-0 z-(--layer-tour)">
      {box ? (
        <div
          style={{
            top: box.top - FRAME_GAP,
            left: box.left - FRAME_GAP,
            width: box.width + 2 * FRAME_GAP,
            height: box.height + 2 * FRAME_GAP,
          }}
          className="absolute rounded-card border-2 border-mark shadow-[0_0_0_9999px_hsl(var(--background)/0.12)] transition-all duration-(--motion-normal)"
        />
      ) : (
        <div className="absolute inset-0 animate-fade-in bg-overlay" />
      )}
      <div
        style={{ width: CARD_WIDTH, ...place }}
        // a menu closes with a press beside it, and the card would go with the menu
        onPointerDown={(event) => event.stopPropagation()}
        className={
          place
            ? "pointer-events-auto absolute animate-fade-in"
            : "pointer-events-auto absolute inset-0 m-auto h-fit max-w-[calc(100vw-2rem)] animate-fade-in"
        }
      >
        {children}
      </div>
    </div>,
    document.body,
  );
}

function useWindowSize() {
  const width = useSyncExternalStore(followSize, () => window.innerWidth);
  const height = useSyncExternalStore(followSize, () => window.innerHeight);
  return { width, height };
}

function followSize(listener: () => void): () => void {
  window.addEventListener("resize", listener);
  return () => window.removeEventListener("resize", listener);
}
