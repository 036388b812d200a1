import type { ReactNode } from "react";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { cx } from "#src/ui/className.ts";

/** What shows where no tab does, with a place of its own at the beginning of the strip. */
export interface CanvasHome {
  label: string;
  icon: ReactNode;
  content: ReactNode;
  /** Whether the home has a line of its own above: the strip shows with the first tab. */
  isWholeAlone?: boolean;
}

/** The tab of the home page, which is always there, and never closed. */
export function HomeTab({
  home,
  isActive,
  scopeKey,
}: {
  home: CanvasHome;
  isActive: boolean;
  scopeKey: string;
}) {
  return (
    <button
      type="button"
      role="tab"
      aria-selected={isActive}
      tabIndex={isActive ? 0 : -1}
      onClick={() => useSpaceContextTabsStore.getState().setActiveKey(scopeKey, null)}
      className={cx(
        "flex h-7 shrink-0 items-center gap-1.5 rounded-control px-2 focus-visible:outline-2 focus-visible:outline-ring [&_svg]:size-4",
        isActive ? "bg-selected" : "text-muted hover:bg-hover [&_svg]:text-faint",
      )}
    >
      {home.icon}
      {home.label}
    </button>
  );
}
