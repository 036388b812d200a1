import type { ReactNode } from "react";
import { cx } from "./className.ts";

/** What a page of the settings is made of, whichever room it comes from. */

export interface PageProps {
  title: ReactNode;
  subtitle?: ReactNode;
  /** Buttons for the page as a whole. */
  actions?: ReactNode;
  /** What stands on the page: cards, notices, forms. */
  children: ReactNode;
}

export function Page({ children, ...header }: PageProps) {
  return (
    <section className="flex flex-col gap-5">
      <PageHeader {...header} />
      {children}
    </section>
  );
}

function PageHeader({ title, subtitle, actions }: Omit<PageProps, "children">) {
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

export interface TitledCardProps {
  title: string;
  /** What stands beside the title: a count, for example. */
  aside?: ReactNode;
  /** What stands at the end of the line. */
  action?: ReactNode;
  children: ReactNode;
}

export function TitledCard({ title, aside, action, children }: TitledCardProps) {
  return (
    <section aria-label={title}>
      <Card>
        <div className="flex min-h-11 items-center gap-2 border-b border-line px-4 py-2">
          <h3 className="font-semibold">{title}</h3>
          {aside && <p className="text-sm text-muted">{aside}</p>}
          {action && <div className="-mr-2 ml-auto">{action}</div>}
        </div>
        {children}
      </Card>
    </section>
  );
}

/** A titled list; its children are the list's items. */
export function ListCard({ children, ...rest }: TitledCardProps) {
  return (
    <TitledCard {...rest}>
      <ul className="divide-y divide-line">{children}</ul>
    </TitledCard>
  );
}

export interface SettingsRowProps {
  title: string;
  hint?: ReactNode;
  /** The control by which the setting is set. */
  children: ReactNode;
}

/** One thing to choose, in a card whose rows are divided by lines. */
export function SettingsRow({ title, hint, children }: SettingsRowProps) {
  return (
    <div className="flex flex-wrap items-center justify-between gap-x-6 gap-y-2 px-4 py-3">
      <div className="min-w-0 flex-[1_1_16rem]">
        <div className="font-semibold">{title}</div>
        {hint && <div className="text-sm text-muted">{hint}</div>}
      </div>
      {children}
    </div>
  );
}
