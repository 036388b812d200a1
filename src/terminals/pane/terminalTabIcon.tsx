/*
 * Draws the icon of a terminal's tab: a terminal sign, dimmed once the item's status is closed,
 * with a robot in the corner when an agent is the source. A dot appears for any aggregated status
 * but idle, pulsing while something is running. The sessions to ask about come from the split
 * layout kept under the tab's id, and the pane status store sums them up.
 */
import { Bot, SquareTerminal } from "lucide-react";
import type { ContextTabItem } from "#src/shell/contextRegistry.ts";
import { cx } from "#src/ui/className.ts";
import { useTerminalPaneStatusStore } from "../sessions/useTerminalPaneStatusStore.ts";
import { useTerminalSplitLayoutStore } from "../splits/useTerminalSplitLayoutStore.ts";

/** Says from afar whether something runs in the tab, or has ended. */
export function TerminalTabIcon({ item }: { item: ContextTabItem }) {
  const layout = useTerminalSplitLayoutStore(({ layouts }) => layouts[item.id]);
  // A tab without a stored layout counts as a single pane, whose session has the tab's own id.
  const sessionIds = layout ? Object.values(layout.panes).map(({ sessionId }) => sessionId) : [item.id];
  const status = useTerminalPaneStatusStore((state) => state.getAggregatedStatus(sessionIds));
  return (
    <span className={cx("relative flex", item.meta?.["status"] === "closed" && "opacity-50")}>
      <SquareTerminal size={16} aria-hidden />
      {item.meta?.["source"] === "agent" && (
        <Bot aria-hidden className="absolute -top-1 -right-1 size-2.5! rounded-full bg-surface" />
      )}
      {status !== "idle" && (
        <span
          className={cx(
            "absolute -right-0.5 -bottom-0.5 size-1.5 rounded-full",
            status === "running" ? "animate-pulse bg-warning-mark motion-reduce:animate-none" : "bg-danger",
          )}
        />
      )}
    </span>
  );
}
