import type { ReactNode } from "react";
import { cx } from "#src/ui/className.ts";

interface DetailListProps {
  title: string;
  /** A button that adds something to the list. */
  action?: ReactNode;
  error?: ReactNode;
  children: ReactNode;
}

/** What a connected service holds: its models, its keys. */
export function DetailList({ title, action, error, children }: DetailListProps) {
  return (
    <section aria-label={title}>
      <div className="flex min-h-7 items-center justify-between gap-2">
        <h4 className="text-sm font-semibold">{title}</h4>
        {action}
      </div>
      {error && <p className="text-sm text-danger">{error}</p>}
      <ul>{children}</ul>
    </section>
  );
}

/** A state at a glance; beside it stands the word. */
export const Dot = ({ className }: { className: string }) => (
  <span aria-hidden className="flex size-3 shrink-0 items-center justify-center">
    <span className={cx("size-1.5 rounded-full forced-color-adjust-none", className)} />
  </span>
);
