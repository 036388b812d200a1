/*
 * Opens a table in a tab and joins the parts around it: link handling, panels, the bar, the view's
 * body, the history and the sheets. `OpenedTable` lets `OpenTable` mount only once the table is
 * there, so the effects in it can count on a loaded table. From there a link's view, record and
 * comment are followed, and the monitor, the mentions and the other people's view of the active
 * cell are kept up to date.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useOpenLink } from "#src/opening/useOpenLink.ts";
import { broadcastCellFocus } from "#src/tables/data/presence.ts";
import { TableScope, useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { peekSurface } from "#src/tables/data/session.ts";
import { viewFacts } from "#src/tables/data/viewFacts.ts";
import { tellShownView } from "../shownView.ts";
import { useOpenTable } from "#src/tables/data/useOpenTable.ts";
import { selectView } from "#src/tables/data/views.ts";
import { isFirstLed, openRecord } from "#src/tables/records/openRecord.ts";
import { openTableHistory, TableHistory } from "#src/tables/records/tableHistory.tsx";
import { PanelsHost } from "#src/tables/panels/panelsHost.tsx";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { LinkContext } from "#src/ui/linkContext.ts";
import { OverlayContainerProvider } from "#src/ui/overlayContainer.tsx";
import { OpenedTable } from "./openedTable.tsx";
import { type OpenSheet, TableBar } from "./tableBar.tsx";
import { useFieldMentions } from "./useFieldMentions.ts";
import { useTableRuntime } from "./useTableRuntime.ts";
import { ViewBody } from "./viewBody.tsx";

/**
 * The import runs only when the function is called, so the sheet's code is not loaded along with
 * the pane. The module exports by name, hence the wrapping into `default`.
 */
const ImportSheet = late(async () => ({
  default: (await import("../transfer/importSheet.tsx")).ImportSheet,
}));
const DataExportDialog = late(async () => ({
  default: (await import("../transfer/dataExportDialog.tsx")).DataExportDialog,
}));

const ApiInfoDialog = late(async () => ({
  default: (await import("../tokens/apiInfoDialog.tsx")).ApiInfoDialog,
}));

// Registered once, as the module loads, and not per pane. The surface is looked up at each
// question, and a table without one gives an empty object.
tellShownView((tableId) => {
  const surface = peekSurface(tableId);
  return surface ? viewFacts(surface) : {};
});

export interface TablePaneViewProps {
  tableId: string;
  /** The view to which a link led. */
  viewId?: string | undefined;
  recordId?: string | undefined;
  /** The comment on that record. */
  commentId?: string | undefined;
  /** Another value each time that somebody comes for the table. */
  openedAt?: string | undefined;
  isPaneActive: boolean;
  isVisible: boolean;
}

/** A table in a tab. */
export function TablePaneView({ tableId, ...rest }: TablePaneViewProps) {
  const surface = useOpenTable(tableId);
  const openLink = useOpenLink();
  return (
    surface && (
      <TableScope surface={surface}>
        <LinkContext value={openLink}>
          <PanelsHost>
            <OpenedTable>
              <OpenTable {...rest} />
            </OpenedTable>
          </PanelsHost>
        </LinkContext>
      </TableScope>
    )
  );
}

function OpenTable({
  viewId,
  recordId,
  commentId,
  openedAt,
  isPaneActive,
  isVisible,
}: Omit<TablePaneViewProps, "tableId">) {
  const surface = useTableSurface();
  useTableRuntime({ isPaneActive, isVisible });
  useFieldMentions(isVisible);
  // Resets the error boundary when another view is shown. The bar stands outside that boundary, so
  // after a view has failed its tabs are still there to leave it.
  const shownId = useSurface((state) => state.viewId);
  const hasView = useTable(({ views }) => views.some(({ id }) => id === viewId));
  // `openedAt` is a dependency so that following the same link again runs this again. `isFirstLed`
  // is asked last, once the view is known to exist.
  useEffect(() => {
    if (viewId && hasView && isFirstLed(surface, viewId, openedAt)) selectView(surface, viewId);
  }, [surface, viewId, openedAt, hasView]);
  // behind another tab nobody is in a cell
  useEffect(() => {
    // Read from memory and not from a subscription, so moving between cells does not run this
    // again. Hiding the tab sends `null`; showing it again sends the last active cell, as not
    // being edited.
    const { activeCell } = surface.memory;
    broadcastCellFocus(surface, isVisible && activeCell ? { ...activeCell, isEditing: false } : null);
  }, [surface, isVisible]);
  // An effect event reads the current props without making them dependencies; the effect below
  // decides alone when it runs. A record without a comment is not opened here but goes to
  // `ViewBody`.
  const showComment = useEffectEvent(() => {
    if (recordId && commentId) openRecord(surface, recordId, { commentId });
  });
  useEffect(() => showComment(), [surface, recordId, commentId, openedAt]);
  const pane = useRef<HTMLDivElement>(null);
  // A single state for all sheets, so at most one of them is open.
  const [sheet, setSheet] = useState<OpenSheet | null>(null);
  const close = () => setSheet(null);
  // The sheets get this element as their overlay container, which ties them to the pane and not to
  // the whole window.
  return (
    <div ref={pane} className="relative flex min-h-0 flex-1 flex-col overflow-clip bg-surface">
      <TableBar onOpen={setSheet} onHistory={() => openTableHistory(surface)} />
      <ErrorBoundary variant="region" resetKeys={[shownId]}>
        <ViewBody recordId={recordId} openedAt={openedAt} isPaneActive={isPaneActive} />
      </ErrorBoundary>
      <TableHistory />
      <OverlayContainerProvider containerRef={pane}>
        <LateParts>
          {sheet?.kind === "import" && <ImportSheet onClose={close} />}
          {sheet?.kind === "export" && <DataExportDialog view={sheet.view} onClose={close} />}
          {sheet?.kind === "api" && <ApiInfoDialog tableId={surface.session.tableId} onClose={close} />}
        </LateParts>
      </OverlayContainerProvider>
    </div>
  );
}
