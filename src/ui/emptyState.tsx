/*
 * Draws a placeholder from up to four optional parts: icon, title, description and action, each
 * left out with its wrapper when empty. Size and tone are looked up in tables of class names,
 * while layout decides how much of the tone is used: a card takes its border, background and icon
 * tint, a plain one just the icon colour.
 */
import { CirclePlus, Clock, File, Inbox, List, type LucideIcon, Search } from "lucide-react";
import type { ReactNode } from "react";
import { cx } from "./className.ts";

export interface EmptyStateProps {
  /** The icon: "clock", "file", "search", "inbox", "plus", "list", or any element. */
  icon?: ReactNode;
  title?: ReactNode;
  /** Words that say what belongs here and how it gets here. */
  description?: ReactNode;
  /** The button that brings something here. */
  action?: ReactNode;
  /**
   * Sets text sizes and gaps, and the icon's size in the plain layout only.
   */
  size?: "sm" | "md" | "lg";
  layout?: "plain" | "card";
  align?: "center" | "start";
  /**
   * Colours the icon and, in a card, the surfaces; the title has the same colour in every tone.
   */
  tone?: "muted" | "accent" | "info" | "success" | "warning" | "danger";
  className?: string;
}

/** What stands where a list or a pane has nothing to show. */
export function EmptyState({
  icon,
  title,
  description,
  action,
  size = "md",
  layout = "plain",
  align = "center",
  tone = "muted",
  className,
}: EmptyStateProps) {
  const sizes = SIZES[size];
  const colors = TONES[tone];
  // A string is always taken as a name, so an emoji or other text passed as `icon` draws nothing;
  // wrap it in an element instead.
  const drawing = typeof icon === "string" ? drawingNamed(icon, sizes.icon) : icon;
  const isCard = layout === "card";
  return (
    <div
      className={cx(
        "flex flex-col",
        align === "center" ? "items-center text-center" : "items-start text-start",
        isCard ? cx("rounded-sheet border p-4", colors.card) : "p-2",
        className,
      )}
    >
      {drawing && (
        <div
          className={cx(
            "flex items-center justify-center",
            colors.icon,
            isCard && cx("size-8 rounded-control [&_svg]:size-4", colors.tint),
            sizes.iconGap,
          )}
        >
          {drawing}
        </div>
      )}
      {title && <div className={cx("font-semibold text-balance", sizes.title, colors.title)}>{title}</div>}
      {description && (
        <div className={cx("mt-1 max-w-[280px] text-muted text-pretty break-words", sizes.description)}>
          {description}
        </div>
      )}
      {action && <div className={sizes.actionGap}>{action}</div>}
    </div>
  );
}

/**
 * Gives undefined for an unknown name, and the caller then leaves out the icon's box, too. The
 * own-property check keeps names such as "constructor" from finding something inherited and
 * drawing it as a component.
 */
function drawingNamed(name: string, size: number): ReactNode {
  const Drawing = Object.hasOwn(DRAWINGS, name) ? DRAWINGS[name] : undefined;
  return Drawing && <Drawing size={size} strokeWidth={1.5} aria-hidden />;
}

/**
 * The names that `icon` understands. The key type is plain string, so the compiler doesn't notice
 * a misspelt name.
 */
const DRAWINGS: Record<string, LucideIcon> = {
  clock: Clock,
  file: File,
  search: Search,
  inbox: Inbox,
  plus: CirclePlus,
  list: List,
};

/**
 * `icon` is in pixels, the rest are classes. In a card the class on the icon's box overrides the
 * pixels: "lg" asks for 40, but the svg gets `size-4` as with "sm".
 */
const SIZES = {
  sm: { icon: 20, iconGap: "mb-1.5", title: "text-sm", description: "text-sm", actionGap: "mt-2" },
  md: { icon: 28, iconGap: "mb-2", title: "text-base", description: "text-sm", actionGap: "mt-3" },
  lg: { icon: 40, iconGap: "mb-3", title: "text-lg", description: "text-base", actionGap: "mt-4" },
};

/**
 * `tint` lies behind the icon and `card` around the whole, both in cards only. The table is filled
 * when the module loads, which works because `colored` is a hoisted function declaration.
 */
const TONES = {
  muted: { icon: "text-faint", title: "text-foreground", tint: "bg-hover", card: "border-line" },
  accent: colored("text-primary", "bg-primary/12", "border-primary/30 bg-primary/5"),
  info: colored("text-info", "bg-info/12", "border-info/30 bg-info/5"),
  success: colored("text-success", "bg-success/12", "border-success/30 bg-success/5"),
  warning: colored("text-warning", "bg-warning/12", "border-warning/30 bg-warning/5"),
  danger: colored("text-danger", "bg-danger/12", "border-danger/30 bg-danger/5"),
};

/**
 * Takes whole class names instead of a colour to build them from: Tailwind finds classes by
 * scanning the source and would miss composed ones.
 */
function colored(icon: string, tint: string, card: string) {
  return { icon, title: "text-foreground", tint, card };
}
