import type { ReactNode } from "react";

/** One row of a section: what it shows, and the control in its states. */
export function Example({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div className="grid grid-cols-[140px_1fr] items-start gap-4 border-t border-line py-4 first-of-type:border-t-0">
      <div className="pt-1 text-sm text-muted">{name}</div>
      <div className="flex min-w-0 flex-wrap items-start gap-3">{children}</div>
    </div>
  );
}
