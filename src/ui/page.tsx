import type { ReactNode } from "react";
import { cx } from "./className.ts";

/** What a page of the settings is made of, whichever room it comes from. */

export interface PageHeaderProps {
  title: ReactNode;
  subtitle?: ReactNode;
  /** Buttons for the page as a whole. */
  actions?: ReactNode;
}

export function PageHeader({ title, subtitle, actions }: PageHeaderProps) {
  return (
    <header className="flex items-start gap-3">
      <div className="min-w-0 flex-1 break-words">
        <h2 className="text-xl font-semibold">{title}</h2>
        {subtitle && <p className="text-muted">{subtitle}</p>}
      </div>
      {actions}
    </header>
  );
}

/** A frame around what belongs together. */
export function Card({ className, children }: { className?: string; children: ReactNode }) {
  return <div className={cx("rounded-sheet border border-line", className)}>{children}</div>;
}

export interface ListCardProps {
  title: string;
  /** Beside the title: a count, for example. */
  aside?: ReactNode;
  /** List items. */
  children: ReactNode;
}

/** A titled list. */
export function ListCard({ title, aside, children }: ListCardProps) {
  return (
    <section aria-label={title}>
      <Card>
        <div className="flex min-h-11 items-center gap-2 border-b border-line px-4 py-2">
          <h3 className="font-semibold">{title}</h3>
          {aside && <p className="text-sm text-muted">{aside}</p>}
        </div>
        <ul className="divide-y divide-line">{children}</ul>
      </Card>
    </section>
  );
}
