/*
 * Draws the table block of a document as a node view. The node's attributes are checked first, and
 * they decide, together with how near the block has come, whether it shows a notice that no table
 * is linked, a loading frame or the table itself, whose code is imported on demand. Height has one
 * source, the resize hook, for the frames and the table alike. Changes go back into the document
 * by updateAttributes, except those with a title, which go through noteInBlock.
 */
import { NodeViewWrapper, type ReactNodeViewProps } from "@tiptap/react";
import { type ReactNode, type SyntheticEvent, use, useEffect, useId, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { messageOf } from "#src/bridge/values.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import { scopeOf } from "../documentScope.ts";
import { HeightHandle } from "../heightHandle.tsx";
import { noteInBlock } from "../noteInBlock.ts";
import { openResource } from "../openResource.ts";
import { CanEdit, PaneState } from "../paneState.ts";
import { KIVDATA_DEFAULT_HEIGHT, KIVDATA_MIN_HEIGHT, useResizeHandle } from "../useResizeHandle.ts";

// nothing of the tables loads before somebody has come near one
const TableEmbedHost = late(async () => ({
  default: (await import("#src/tables/views/tableEmbedHost.tsx")).TableEmbedHost,
}));

/** A smart table that stands in the document. It is drawn once somebody has scrolled near it. */
export function KivDataBlockView({ node, editor, getPos, updateAttributes, deleteNode }: ReactNodeViewProps) {
  const { t } = useTranslation("kivdoc");
  const canEdit = use(CanEdit);
  const { tableId, viewId, title, maxHeight, blockId } = readAttributes(node.attrs);
  const place = use(PanePlace);
  const { isVisible, isPaneActive } = use(PaneState);
  const box = useRef<HTMLDivElement>(null);
  const hasBeenNear = useHasBeenNear(box);
  // Ends the surface id where the block has no blockId, so that two such blocks in one document
  // still differ.
  const surface = useId();
  const resize = useResizeHandle({
    initialHeight: maxHeight,
    // The new height comes back as the node's maxHeight, and so as the hook's next initialHeight.
    onHeightChange: (next) => updateAttributes({ maxHeight: next }),
  });

  const openInTab = () => {
    if (!tableId) return;
    const { activeElement } = document;
    // Only a focus within this block is dropped; a caret in the text around stays where it is.
    if (box.current?.contains(activeElement)) (activeElement as HTMLElement).blur();
    openResource(place, { resourceType: "kivdata", resourceId: tableId, title }).catch((error: unknown) => {
      const failed = t("kivdataBlock.navigateFailed", "无法打开表格");
      toast.error(failed, { title: failed, description: messageOf(error) });
    });
  };
  // One title in the change sends all of it through noteInBlock, past the undo history: { title,
  // viewId } goes there whole, { viewId } alone takes the usual way.
  const update = (attributes: Record<string, unknown>) =>
    "title" in attributes ? noteInBlock({ editor, getPos }, attributes) : updateAttributes(attributes);
  const documentId = scopeOf(editor)?.documentId ?? null;
  // Serves twice, before the block has come near and while the import runs, so nothing changes
  // between these two.
  const loading = (
    <Frame height={resize.currentHeight}>
      <Spinner /> {t("kivdataBlock.loading", "加载表格中...")}
    </Frame>
  );

  return (
    <NodeViewWrapper data-type="kivdata-block" className="kivdata-block-wrapper my-3">
      <div ref={box} {...OWN_EVENTS} className="font-ui text-base">
        {!tableId ? (
          <Frame height={resize.currentHeight}>{t("kivdataBlock.noTable", "未关联表格")}</Frame>
        ) : !hasBeenNear ? (
          loading
        ) : (
          <LateParts fallback={loading}>
            <TableEmbedHost
              tableId={tableId}
              viewId={viewId}
              title={title}
              maxHeight={resize.currentHeight}
              onOpenInTab={openInTab}
              onDelete={canEdit ? deleteNode : undefined}
              onUpdateAttributes={canEdit ? update : undefined}
              surfaceId={`${documentId ?? "kivdoc"}:${blockId ?? surface}`}
              isSurfaceActive={isVisible && isPaneActive}
              parentDocumentId={documentId}
            />
          </LateParts>
        )}
      </div>
      {canEdit && <HeightHandle {...resize} label={t("kivdataBlock.resizeHint", "拖拽调整高度")} />}
    </NodeViewWrapper>
  );
}

/** A frame as high as the table with its line will be. */
function Frame({ height, children }: { height: number; children: ReactNode }) {
  return (
    <div
      style={{ height }}
      className="mt-8 flex items-center justify-center gap-2 rounded-card border border-line bg-surface text-muted"
    >
      {children}
    </div>
  );
}

/** The block's settings, checked: anybody may have written them. */
function readAttributes({ tableId, viewId, title, maxHeight, blockId }: Record<string, unknown>) {
  // Each value of a wrong type gets its fallback by itself. Number.isFinite converts nothing, so
  // the string "300" or NaN gives the default height. A number is only raised here: 90 becomes
  // 160, while 5000 stays, as the hook sets the upper limit.
  return {
    tableId: typeof tableId === "string" ? tableId : "",
    viewId: typeof viewId === "string" ? viewId : null,
    blockId: typeof blockId === "string" ? blockId : null,
    title: typeof title === "string" ? title : "",
    maxHeight: Number.isFinite(maxHeight)
      ? Math.max(maxHeight as number, KIVDATA_MIN_HEIGHT)
      : KIVDATA_DEFAULT_HEIGHT,
  };
}

/**
 * Handlers inside the table have run before an event bubbles up to here. The browser's own action
 * goes on too, since only the propagation ends.
 */
const keep = (event: SyntheticEvent) => event.stopPropagation();

/** Keeps what people do in the table from the text around it, which leaves its keys alone by itself. */
const OWN_EVENTS = {
  onMouseDown: keep,
  onClick: keep,
  onDoubleClick: keep,
  onContextMenu: keep,
  onBeforeInput: keep,
  onPaste: keep,
  onCopy: keep,
  onCut: keep,
  onCompositionStart: keep,
  onCompositionEnd: keep,
};

/** Whether a table has been near the part in sight. From then on it stays, so that nothing in it is lost. */
function useHasBeenNear(box: React.RefObject<HTMLElement | null>): boolean {
  const [hasBeen, setHasBeen] = useState(false);
  useEffect(() => {
    // Once the flag is true no observer is made again, and nothing sets it back.
    if (hasBeen) return undefined;
    // The first report comes without any scrolling, so a block that is in sight from the start
    // counts at once. The margin adds 400 px on each side of the root's rectangle.
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && setHasBeen(true),
      { rootMargin: "400px" },
    );
    // The box is there in all three states of the block, so the ref is set when this effect runs.
    observer.observe(box.current!);
    // This runs on unmounting, and also when the flag turns true: the first sighting ends the
    // watching.
    return () => observer.disconnect();
  }, [box, hasBeen]);
  return hasBeen;
}
