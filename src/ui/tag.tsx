/*
 * Draws a small label, tinted by a hue from `HUES` or plain grey.
 */
import type { ReactNode } from "react";
import { cx } from "./className.ts";

/**
 * Follows the keys of `HUES`, so a new entry there is at once an allowed colour.
 */
export type TagColor = keyof typeof HUES;

export interface TagProps {
  color?: TagColor | "grey";
  className?: string;
  children: ReactNode;
}

/** A state that is told apart by its colour, too: one of few, in rows and on cards. */
export function Tag({ color = "grey", className, children }: TagProps) {
  // Grey has no hue and takes the `bg-selected` class instead of inline colours.
  const hue = color === "grey" ? undefined : HUES[color];
  return (
    <span
      style={
        hue === undefined
          ? undefined
          : {
              background: `oklch(var(--tint-back) ${hue})`,
              color: `oklch(from hsl(var(--foreground)) calc(l * 0.9 + 0.08) 0.07 ${hue})`,
            }
      }
      className={cx(
        "inline-flex h-5 shrink-0 items-center rounded-[4px] px-1.5 text-sm whitespace-nowrap forced-colors:border",
        hue === undefined && "bg-selected",
        className,
      )}
    >
      {children}
    </span>
  );
}

/**
 * Hue angles for `oklch`: green ends up as `oklch(var(--tint-back) 152)`.
 */
const HUES = { red: 22, yellow: 92, green: 152, blue: 248, purple: 295 };
