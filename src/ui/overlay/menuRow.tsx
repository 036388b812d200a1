import { Check, ChevronRight } from "lucide-react";
import type { ReactNode } from "react";
import { cx } from "../className.ts";
import { Keys } from "../keys.tsx";
import { OPTION_ROW } from "./floatingBox.ts";

/**
 * What an entry of a menu is made of, in both kinds of menus: a sign, the name, a key. As soon as one entry has a
 * sign, all names of the menu begin in one line.
 */

/** The class of the box around the entries; the column of signs hangs on it. */
export const MENU_COLUMNS = "group/menu";

export const menuRowClass = (danger: boolean | undefined, className?: string) =>
  cx(
    OPTION_ROW,
    danger && "text-danger focus:bg-danger/10 data-highlighted:bg-danger/10 [&_span]:text-inherit",
    className,
  );

export interface MenuRowProps {
  icon?: ReactNode;
  /** Whether the entry is chosen. Given at all, it is one that can be. */
  checked?: boolean;
  suffix?: ReactNode;
  /** The keys that do the same, as "Mod+K", or a hint of the caller's own. */
  shortcut?: ReactNode;
  /** Whether the entry opens a menu of its own. */
  opens?: boolean;
  children: ReactNode;
}

export function MenuRow({ icon, checked, suffix, shortcut, opens = false, children }: MenuRowProps) {
  const check = <Check aria-hidden className={cx("size-4", !checked && "invisible")} />;
  const hasSign = Boolean(icon) || checked !== undefined;
  return (
    <>
      <span
        data-sign={hasSign || undefined}
        className="hidden w-4 shrink-0 justify-center text-muted group-has-data-sign/menu:flex [&_svg]:size-4"
      >
        {icon ?? (checked !== undefined && check)}
      </span>
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {icon && checked && <span className="flex text-muted">{check}</span>}
      {suffix && <span className="max-w-1/2 shrink-0 truncate text-sm text-muted">{suffix}</span>}
      {shortcut && (
        <span className="ml-4 text-xs text-faint">
          {typeof shortcut === "string" ? <Keys>{shortcut}</Keys> : shortcut}
        </span>
      )}
      {opens && <ChevronRight size={14} aria-hidden className="text-faint" />}
    </>
  );
}
