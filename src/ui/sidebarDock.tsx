/*
 * Draws a section whose button folds its rows up or down and keeps that choice in the section
 * storage. The storage is read when the component mounts; after that the state decides what shows,
 * and each click updates both.
 */
import { ChevronDown } from "lucide-react";
import { type ReactNode, useState } from "react";
import { cx } from "./className.ts";
import { getSectionStorage, readSectionCollapsed, writeSectionCollapsed } from "./section/storage.ts";

export interface SidebarDockProps {
  label: string;
  count: ReactNode;
  /** Under which the next start, too, remembers that somebody has folded it up. */
  foldedKey: string;
  className: string;
  /**
   * Drawn only while the dock is open, so folding it up unmounts them and drops their state.
   */
  children: ReactNode;
  "data-testid"?: string;
}

/** Further rows at the lower end of a sidebar, which can be folded up. */
export function SidebarDock({ label, count, foldedKey, className, children, ...rest }: SidebarDockProps) {
  const [isOpen, setOpen] = useState(() => !readSectionCollapsed(getSectionStorage(), foldedKey, false));
  return (
    <section {...rest} aria-label={label} className={cx("flex shrink-0 flex-col px-2 pt-1 pb-2", className)}>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => {
          setOpen(!isOpen);
          // `isOpen` still holds the value from before the click, which is just the new folded
          // state: a click on an open dock stores true.
          writeSectionCollapsed(getSectionStorage(), foldedKey, isOpen);
        }}
        className="flex h-7 shrink-0 items-center gap-1 rounded-control px-2 text-left text-xs font-semibold text-muted hover:bg-hover"
      >
        {label}
        <span className="flex-1 tabular-nums">{count}</span>
        <ChevronDown
          size={14}
          aria-hidden
          className={cx("transition-[rotate] duration-(--motion-fast)", !isOpen && "rotate-180")}
        />
      </button>
      {isOpen && <div className="min-h-0 overflow-y-auto">{children}</div>}
    </section>
  );
}
