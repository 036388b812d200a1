import { NodeViewWrapper, type ReactNodeViewProps } from "@tiptap/react";
import { type ReactNode, type SyntheticEvent, use, useEffect, useId, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { messageOf } from "#src/bridge/values.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import { scopeOf } from "../documentScope.ts";
import { HeightHandle } from "../heightHandle.tsx";
import { openResource } from "../openResource.ts";
import { CanEdit, PaneState } from "../paneState.ts";
import { KIVDATA_DEFAULT_HEIGHT, KIVDATA_MIN_HEIGHT, useResizeHandle } from "../useResizeHandle.ts";

export interface TableEmbedProps {
  tableId: string;
  viewId: string | null;
  title: string;
  /** Follows the person's hand. */
  maxHeight: number;
  onOpenInTab(): void;
  onDelete(): void;
  onUpdateAttributes(attributes: Record<string, unknown>): void;
  /** Keeps two blocks of the same table apart. */
  surfaceId: string;
  /** Whether it may take what the person types. */
  isSurfaceActive: boolean;
}

let renderTableEmbed: ((props: TableEmbedProps) => ReactNode) | undefined;

/** The tables' room says how a table shows in a document. */
export function configureKivDataBlockView(view: { renderTableEmbed: typeof renderTableEmbed }): void {
  renderTableEmbed = view.renderTableEmbed;
}

/** A smart table that stands in the document. It is drawn once somebody has scrolled near it. */
export function KivDataBlockView({ node, editor, updateAttributes, deleteNode }: ReactNodeViewProps) {
  const { t } = useTranslation("kivdoc");
  const canEdit = use(CanEdit);
  const { tableId, viewId, title, maxHeight } = readAttributes(node.attrs);
  const place = use(PanePlace);
  const { isVisible, isPaneActive } = use(PaneState);
  const box = useRef<HTMLDivElement>(null);
  const hasBeenNear = useHasBeenNear(box);
  const surface = useId();
  const resize = useResizeHandle({
    initialHeight: maxHeight,
    onHeightChange: (next) => updateAttributes({ maxHeight: next }),
  });

  const openInTab = () => {
    if (!tableId) return;
    const { activeElement } = document;
    if (box.current?.contains(activeElement)) (activeElement as HTMLElement).blur();
    openResource(place, { resourceType: "kivdata", resourceId: tableId, title }).catch((error: unknown) => {
      const failed = t("kivdataBlock.navigateFailed", "无法打开表格");
      toast.error(failed, { title: failed, description: messageOf(error) });
    });
  };
  const embed: TableEmbedProps = {
    tableId,
    viewId,
    title,
    maxHeight: resize.currentHeight,
    onOpenInTab: openInTab,
    onDelete: deleteNode,
    onUpdateAttributes: updateAttributes,
    surfaceId: `${scopeOf(editor)?.documentId ?? "kivdoc"}:${surface}`,
    isSurfaceActive: isVisible && isPaneActive,
  };

  return (
    <NodeViewWrapper data-type="kivdata-block" className="kivdata-block-wrapper my-3">
      <div
        ref={box}
        {...OWN_EVENTS}
        style={{ height: resize.currentHeight }}
        className="flex flex-col overflow-hidden rounded-card border border-line bg-surface font-ui text-base"
      >
        {!tableId ? (
          <p className="m-auto text-muted">{t("kivdataBlock.noTable", "未关联表格")}</p>
        ) : !hasBeenNear ? (
          <p className="m-auto flex items-center gap-2 text-muted">
            <Spinner /> {t("kivdataBlock.loading", "加载表格中...")}
          </p>
        ) : (
          <TableEmbed {...embed} />
        )}
      </div>
      {canEdit && <HeightHandle {...resize} label={t("kivdataBlock.resizeHint", "拖拽调整高度")} />}
    </NodeViewWrapper>
  );
}

function TableEmbed(props: TableEmbedProps) {
  if (renderTableEmbed) return renderTableEmbed(props);
  return <p className="m-auto text-muted">{props.title || props.tableId}</p>;
}

/** Anybody may have written them. */
function readAttributes({ tableId, viewId, title, maxHeight }: Record<string, unknown>) {
  return {
    tableId: typeof tableId === "string" ? tableId : "",
    viewId: typeof viewId === "string" ? viewId : null,
    title: typeof title === "string" ? title : "",
    maxHeight: Number.isFinite(maxHeight)
      ? Math.max(maxHeight as number, KIVDATA_MIN_HEIGHT)
      : KIVDATA_DEFAULT_HEIGHT,
  };
}

const keep = (event: SyntheticEvent) => event.stopPropagation();

/** What people do in the table is nothing to the text around it. */
const OWN_EVENTS = {
  onMouseDown: keep,
  onClick: keep,
  onDoubleClick: keep,
  onContextMenu: keep,
  onKeyDown: keep,
  onBeforeInput: keep,
  onPaste: keep,
  onCopy: keep,
  onCut: keep,
  onCompositionStart: keep,
  onCompositionEnd: keep,
};

/** From then on it stays, so that nothing in it is lost. */
function useHasBeenNear(box: React.RefObject<HTMLElement | null>): boolean {
  const [hasBeen, setHasBeen] = useState(false);
  useEffect(() => {
    if (hasBeen) return undefined;
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && setHasBeen(true),
      { rootMargin: "400px" },
    );
    observer.observe(box.current!);
    return () => observer.disconnect();
  }, [box, hasBeen]);
  return hasBeen;
}
