/*
 * Draws a page's title as a second-level heading, with a muted line below if there's a subtitle.
 */
import type { ReactNode } from "react";

/** The heading of a settings page. */
export function PanelHeader({ title, subtitle }: { title: ReactNode; subtitle?: ReactNode }) {
  return (
    <header>
      <h2 className="text-lg font-semibold">{title}</h2>
      {subtitle && <p className="text-muted">{subtitle}</p>}
    </header>
  );
}
