/*
 * Draws an alert with icon, title, optional explanation, error text and action, centred in the
 * space it is given. It holds no state and catches nothing itself: the caller hands in the error
 * and whatever button should help.
 */
import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { cx } from "../className.ts";

export interface CrashNoticeProps {
  title: string;
  /** What happens now, or what the person can do. */
  children?: ReactNode;
  error?: unknown;
  action?: ReactNode;
  /**
   * Changes only the icon: larger, and in the danger colour instead of the warning one.
   */
  severe?: boolean;
  className?: string;
}

/** What stands in the place of a part of the screen that failed. */
export function CrashNotice({ title, children, error, action, severe = false, className }: CrashNoticeProps) {
  // Accepts whatever was thrown: an Error gives its message, null and undefined give "", and the
  // rest is turned into text, so 0 shows as "0". An empty result leaves out the line, which is cut
  // to one row with the full text as its tooltip.
  const message = error instanceof Error ? error.message : error == null ? "" : String(error);
  return (
    <div
      role="alert"
      className={cx(
        "flex h-full w-full flex-col items-center justify-center gap-1.5 overflow-auto p-4 text-center",
        className,
      )}
    >
      <TriangleAlert
        size={severe ? 32 : 22}
        strokeWidth={1.5}
        aria-hidden
        className={cx("mb-1 shrink-0", severe ? "text-danger" : "text-warning")}
      />
      <div className="font-semibold text-balance">{title}</div>
      {children}
      {message && (
        <div title={message} className="max-w-full truncate font-mono text-xs text-muted">
          {message}
        </div>
      )}
      {action && <div className="mt-2">{action}</div>}
    </div>
  );
}
