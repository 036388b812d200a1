/*
 * Draws a small round dot in the colour of a tone; it is hidden from screen readers, so the state
 * must also stand in words beside it.
 */
import type { CollabServiceTone } from "#src/realtime/collabServices.ts";
import { cx } from "#src/ui/className.ts";

export interface StatusDotProps {
  tone: CollabServiceTone;
  /** Whether the dot moves, as something is under way. */
  pulse?: boolean;
  className?: string;
}

export function StatusDot({ tone, pulse = false, className }: StatusDotProps) {
  return (
    <span
      aria-hidden
      className={cx("size-2 shrink-0 rounded-full", TONES[tone], pulse && "animate-pulse", className)}
    />
  );
}

/**
 * The Record type demands a class for every tone.
 */
const TONES: Record<CollabServiceTone, string> = {
  muted: "bg-line-strong",
  success: "bg-success",
  warning: "bg-warning",
  destructive: "bg-danger",
};
