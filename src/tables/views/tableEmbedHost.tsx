import { CircleAlert, RotateCw } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { TableScope, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { useOpenTable } from "#src/tables/data/useOpenTable.ts";
import { selectView } from "#src/tables/data/views.ts";
import { PanelsHost } from "#src/tables/panels/panelsHost.tsx";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { EmbedHead } from "./embed/embedHead.tsx";
import { HorizontalBar } from "./embed/horizontalBar.tsx";
import { OpenedTable } from "./pane/openedTable.tsx";
import { ViewBody } from "./pane/viewBody.tsx";

export interface TableEmbedProps {
  tableId: string;
  /** The view to show; nothing for the table's first one. */
  viewId: string | null;
  title: string;
  /** The height of the table below its line; follows the person's hand. */
  maxHeight: number;
  onOpenInTab(): void;
  /** Deletes the block; missing for whoever may not change the document, like `onUpdateAttributes`. */
  onDelete?: (() => void) | undefined;
  onUpdateAttributes?: ((attributes: Record<string, unknown>) => void) | undefined;
  /** The block's id, which keeps two blocks of the same table apart. */
  surfaceId: string;
  /** Whether the table may take what the person types. */
  isSurfaceActive: boolean;
  /** The document around the table: whoever may read it reads its tables, too. */
  parentDocumentId: string | null;
}

/** A live table that stands in a document, with a view, a query and a place of its own. */
export function TableEmbedHost(props: TableEmbedProps) {
  const { tableId, surfaceId, parentDocumentId, maxHeight } = props;
  const surface = useOpenTable(tableId, { surfaceId, parentDocumentId });
  const [attempt, setAttempt] = useState(0);
  if (!surface) return null;
  const retry = () => {
    // what isn't saved yet stays
    void surface.session.rebuild().catch(() => undefined);
    setAttempt(attempt + 1);
  };
  return (
    // the text around it goes on
    <ErrorBoundary key={attempt} fallback={<Failed height={maxHeight} onRetry={retry} />}>
      <TableScope surface={surface}>
        <PanelsHost>
          <Embed {...props} />
        </PanelsHost>
      </TableScope>
    </ErrorBoundary>
  );
}

function Embed({ viewId, title, maxHeight, isSurfaceActive, ...actions }: TableEmbedProps) {
  const surface = useTableSurface();
  const name = useTable(({ table }) => table?.name);
  const [hasFocus, setHasFocus] = useState(false);
  const { onUpdateAttributes } = actions;

  // the document may still name a view that was deleted
  const mayBeThere = useTable(({ views }) => views.length === 0 || views.some(({ id }) => id === viewId));
  useEffect(() => {
    if (viewId && mayBeThere) selectView(surface, viewId);
  }, [surface, viewId, mayBeThere]);

  // exports and searches read it there
  const keepTitle = useEffectEvent((next: string) => {
    if (next !== title) onUpdateAttributes?.({ title: next });
  });
  useEffect(() => {
    if (name) keepTitle(name);
  }, [name]);

  return (
    <div
      data-kivdoc-table-embed="true"
      className="group/embed [--grid-overscroll:auto]"
      onFocus={() => setHasFocus(true)}
      onBlur={({ currentTarget, relatedTarget }) => setHasFocus(currentTarget.contains(relatedTarget))}
    >
      <EmbedHead name={name || title} {...actions} />
      <div
        style={{ height: maxHeight }}
        className="relative flex flex-col overflow-clip rounded-card border border-line bg-surface"
      >
        <OpenedTable>
          <ViewBody isEmbedded isPaneActive={isSurfaceActive && hasFocus} />
          <HorizontalBar />
        </OpenedTable>
      </div>
    </div>
  );
}

function Failed({ height, onRetry }: { height: number; onRetry: () => void }) {
  const { t } = useTranslation("kivdoc");
  return (
    <div role="alert" style={{ height }} className="mt-8 flex rounded-card border border-line bg-surface">
      <EmptyState
        className="m-auto"
        icon={<CircleAlert size={24} />}
        title={t("kivdataBlock.errorBoundaryTitle", "表格加载异常")}
        action={
          <Button icon={<RotateCw size={16} />} onClick={onRetry}>
            {t("kivdataBlock.errorBoundaryRetry", "重试")}
          </Button>
        }
      />
    </div>
  );
}
