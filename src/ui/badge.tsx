import type { ReactNode } from "react";
import { cx } from "./className.ts";

export interface BadgeProps {
  tone?: keyof typeof TONES;
  className?: string;
  children: ReactNode;
}

/** A word or a number beside a name: a role, a state, a count. */
export function Badge({ tone = "muted", className, children }: BadgeProps) {
  return (
    <span className={cx("shrink-0 rounded-full px-1.5 text-xs leading-[18px]", TONES[tone], className)}>
      {children}
    </span>
  );
}

const TONES = {
  muted: "bg-hover text-muted",
  /** How many wait for the person: unread messages, open questions. */
  count: "min-w-4 bg-primary px-1 text-center text-2xs leading-4 font-semibold text-on-primary tabular-nums",
  accent: "bg-primary/12 text-primary",
  success: "bg-success/10 text-success",
  warning: "bg-warning-mark/12 text-warning",
  danger: "bg-danger/10 text-danger",
};
