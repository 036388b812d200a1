import type { ReactNode } from "react";

/** A group of rows in the pane, with its heading; a button that adds to it stands at the heading's end. */
export function AboutSection({
  title,
  action,
  children,
}: {
  title: string;
  action?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section aria-label={title}>
      <div className="flex h-7 items-center">
        <h3 className="flex-1 truncate text-xs font-semibold text-muted">{title}</h3>
        {action}
      </div>
      {children}
    </section>
  );
}
