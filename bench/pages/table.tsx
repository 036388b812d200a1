import { useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import i18n, { loadAllTexts } from "#src/services/i18n.ts";
import { TableScope, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { openTestTable } from "#src/tables/data/testing.ts";
import { QueryBar } from "#src/tables/panels/queryBar.tsx";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import "#src/ui/styles.css";

/**
 * A table without host and backend, with others at work in it: `npx vite`, then
 * /bench/pages/table.html?theme=dark&language=de-DE&records=100000&others=40&delay=30
 */
const query = new URLSearchParams(location.search);
document.documentElement.classList.toggle("dark", query.get("theme") === "dark");
document.documentElement.removeAttribute("style");
await i18n.changeLanguage(query.get("language") ?? "en-US");
await loadAllTexts();

const { session, server } = openTestTable({
  records: Number(query.get("records") ?? 100_000),
  delayMs: Number(query.get("delay") ?? 30),
});
const surface = session.surface("pane");
const othersAtWork = Number(query.get("others") ?? 0);
if (othersAtWork > 0) server.letOthersWork(othersAtWork);

const ROW = 32;

/** Plain rows, to see what the session says of them. */
function Rows() {
  const { rows, session: table } = useTableSurface();
  const fields = useTable((state) => state.fields).slice(0, 12);
  const [{ first, last }, setSight] = useState({ first: 0, last: 40 });
  const [, redraw] = useState(0);

  useEffect(() => {
    const changed = () => redraw((count) => count + 1);
    const endings = [rows.subscribe(changed), table.records.subscribe(changed)];
    return () => endings.forEach((end) => end());
  }, [rows, table]);
  useEffect(() => rows.want(first, last), [rows, first, last]);

  return (
    <div
      className="h-full overflow-auto"
      onScroll={({ currentTarget: { scrollTop, clientHeight } }) => {
        const top = Math.floor(scrollTop / ROW);
        setSight({ first: top, last: top + Math.ceil(clientHeight / ROW) });
      }}
    >
      <div className="relative" style={{ height: rows.count * ROW }}>
        {Array.from({ length: Math.min(last + 1, rows.count) - first }, (_, index) => {
          const row = first + index;
          const record = table.records.get(rows.idAt(row) ?? "");
          return (
            <div
              key={row}
              className="absolute flex gap-2 border-b border-border text-sm"
              style={{ top: row * ROW, height: ROW }}
            >
              <span className="w-16 shrink-0 text-muted-foreground">{row + 1}</span>
              {fields.map(({ id }) => (
                <span key={id} className="w-32 shrink-0 truncate">
                  {String(record?.fields[id] ?? "")}
                </span>
              ))}
            </div>
          );
        })}
      </div>
    </div>
  );
}

createRoot(document.getElementById("root")!).render(
  <TooltipProvider>
    <TableScope surface={surface}>
      <div className="flex h-screen flex-col bg-surface">
        <div className="flex h-9 shrink-0 items-center px-3">
          <QueryBar />
        </div>
        <div className="min-h-0 flex-1">
          <Rows />
        </div>
      </div>
    </TableScope>
  </TooltipProvider>,
);

declare global {
  interface Window {
    /** For scripts that measure it. */
    openedTable: { session: typeof session; server: typeof server };
  }
}
window.openedTable = { session, server };
