/*
 * Opens one generated table with the settings from the address, and shows it in the grid under a
 * bar and panels. The top level runs strictly in order: language and texts are awaited before the
 * session opens and React renders. ShownGrid has two ways to stay current: a change of the rows
 * renders it anew, while changed records are only reported to the grid through its handle. Scripts
 * reach the same session and server through the window.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { useEffect, useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import i18n, { loadAllTexts } from "#src/services/i18n.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { TableScope, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { openTestTable } from "#src/tables/data/testing.ts";
import { PanelsHost } from "#src/tables/panels/panelsHost.tsx";
import { ViewOperatorBar } from "#src/tables/panels/viewOperatorBar.tsx";
import { readCanvasTheme } from "#src/tables/grid/engine/theme.ts";
import type { GridHandle } from "#src/tables/grid/engine/types.ts";
import { Grid } from "#src/tables/grid/input/grid.tsx";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import { useIsDark } from "#src/ui/useIsDark.ts";
import "#src/ui/styles.css";
import { gridEvents, gridOf } from "./tableGrid.ts";

/**
 * A table without host and backend, with others at work in it: `npx vite`, then
 * /bench/pages/table.html?theme=dark&language=de-DE&records=100000&others=40&delay=30
 */
const query = new URLSearchParams(location.search);
document.documentElement.classList.toggle("dark", query.get("theme") === "dark");
document.documentElement.removeAttribute("style");
await i18n.changeLanguage(query.get("language") ?? "en-US");
await loadAllTexts();

/**
 * The fallbacks count only when a parameter is absent, so `delay=0` really means no delay.
 */
const { session, server } = openTestTable({
  records: Number(query.get("records") ?? 100_000),
  delayMs: Number(query.get("delay") ?? 30),
});
const surface = session.surface("pane");
const othersAtWork = Number(query.get("others") ?? 0);
// A value that is no number becomes NaN, fails this comparison and leaves the table quiet.
if (othersAtWork > 0) server.letOthersWork(othersAtWork);

function ShownGrid() {
  const { rows, session: table } = useTableSurface();
  const fields = useTable((state) => state.fields);
  const isDark = useIsDark();
  const grid = useRef<GridHandle>(null);
  // Only the setter matters: counting up gives React a new state each time, so it can't skip the
  // render.
  const [, redraw] = useState(0);

  useEffect(() => {
    // Records bypass React, so a busy table doesn't rebuild all props for each changed cell. The
    // handle is null until the grid has set it, hence the `?.`.
    const endings = [
      rows.subscribe(() => redraw((count) => count + 1)),
      table.records.subscribe((ids) => grid.current?.changed(new Set(ids))),
    ];
    return () => endings.forEach((end) => end());
  }, [rows, table]);

  return <Grid gridRef={grid} {...gridOf(table, rows, fields, readCanvasTheme(isDark ? "dark" : "light"))} />;
}

createRoot(document.getElementById("root")!).render(
  <QueryClientProvider client={queryClient}>
    <TooltipProvider>
      <TableScope surface={surface}>
        <PanelsHost>
          <div className="flex h-screen flex-col bg-surface">
            <div className="flex h-9 shrink-0 items-center px-3">
              <ViewOperatorBar />
            </div>
            <div className="min-h-0 flex-1">
              <ShownGrid />
            </div>
          </div>
        </PanelsHost>
      </TableScope>
    </TooltipProvider>
  </QueryClientProvider>,
);

declare global {
  interface Window {
    /** The open table, for scripts that measure it. */
    openedTable: { session: typeof session; server: typeof server; gridEvents: typeof gridEvents };
  }
}
// Set right after render was called, which doesn't yet mean that the grid has been drawn.
window.openedTable = { session, server, gridEvents };
