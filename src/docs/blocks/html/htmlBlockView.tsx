/*
 * Shows an HTML page within a document, in a frame whose height can be dragged. The node's
 * attributes are the lasting state: the source hook makes HTML of fileId and src, and the resize
 * hook starts from height and writes a new one back. A block without a blockId gets one once it is
 * shown to somebody who may edit, because the button for the browser needs it. Below the head
 * stands the page, a spinner, or a line about what is missing.
 */
import { NodeViewWrapper, type ReactNodeViewProps } from "@tiptap/react";
import { ExternalLink, FileCode, Trash2 } from "lucide-react";
import { use, useEffect, useEffectEvent } from "react";
import { useTranslation } from "react-i18next";
import { normalizeHtmlBlockHeight } from "#protocol/docs/directives.ts";
import { newId } from "#protocol/ids.ts";
import { messageOf } from "#src/bridge/values.ts";
import { ForeignFrame } from "#src/files/foreignFrame.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import { BlockHead } from "../blockHead.tsx";
import { scopeOf } from "../documentScope.ts";
import { HeightHandle } from "../heightHandle.tsx";
import { noteInBlock } from "../noteInBlock.ts";
import { useResizeHandle } from "../useResizeHandle.ts";
import { sanitizeHtmlBlockSrc } from "./htmlBlock.ts";
import { canOpenHtmlArtifact, openHtmlArtifactInBrowser } from "./openHtmlArtifact.ts";
import { useHtmlArtifactSource } from "./useHtmlArtifactSource.ts";
import { CanEdit } from "../paneState.ts";

/** A page that stands in the document and runs by itself: a chart, a report, a small app. */
export function HtmlBlockView({ node, editor, getPos, updateAttributes, deleteNode }: ReactNodeViewProps) {
  const { t } = useTranslation("kivdoc");
  const canEdit = use(CanEdit);
  const { blockId, fileId, src, height } = node.attrs;
  // An editor without a scope has no document id, and then the button for the browser is left out.
  const documentId = scopeOf(editor)?.documentId ?? "";
  const title = String(node.attrs["title"] ?? "").trim() || t("htmlBlock.untitled", "未命名 HTML");
  // The stored file comes first; src serves only when there is no fileId or loading it failed.
  const source = useHtmlArtifactSource({
    documentId,
    fileId: String(fileId ?? "").trim(),
    src: sanitizeHtmlBlockSrc(src),
  });
  const resize = useResizeHandle({
    initialHeight: normalizeHtmlBlockHeight(height),
    // Writes to the node, so the new height belongs to the document and not just to this view.
    onHeightChange: (next) => updateAttributes({ height: next }),
  });

  // the browser is led to it by this name
  const giveName = useEffectEvent(() => noteInBlock({ editor, getPos }, { blockId: newId() }));
  // A reader's view must not change the document, so a missing id waits for somebody who may edit.
  const isNameless = !blockId && canEdit;
  // Depends on the flag alone: the effect event reads the newest editor and position by itself, so
  // new props don't run this again. Once the id is in the attributes, the flag turns false.
  useEffect(() => {
    if (isNameless) giveName();
  }, [isNameless]);

  const openOutside = () =>
    openHtmlArtifactInBrowser({ documentId, blockId, fileId, title }).catch((error: unknown) =>
      toast.error(t("htmlBlock.openInBrowserFailed", "无法在浏览器中打开"), {
        title: t("htmlBlock.openInBrowserFailed", "无法在浏览器中打开"),
        description: messageOf(error),
      }),
    );

  // HTML wins over the other states: when the file failed to load but src is usable, html holds a
  // frame for that address and no failure is told.
  return (
    <NodeViewWrapper data-type="html-block" className="html-block my-3">
      <BlockHead icon={<FileCode size={16} />} title={title}>
        {documentId && blockId && canOpenHtmlArtifact() && (
          <IconButton
            label={t("htmlBlock.openInBrowser", "在浏览器打开")}
            data-testid="html-block-open-external"
            onClick={() => void openOutside()}
          >
            <ExternalLink size={16} />
          </IconButton>
        )}
        {canEdit && (
          <IconButton label={t("htmlBlock.delete", "删除")} onClick={() => deleteNode()}>
            <Trash2 size={16} />
          </IconButton>
        )}
      </BlockHead>
      <div
        className="flex flex-col overflow-hidden rounded-card border border-line bg-sunken"
        style={{ height: resize.currentHeight }}
      >
        {source.html ? (
          <ForeignFrame kind="web" html={source.html} title={title} className="flex-1" />
        ) : source.isLoading ? (
          <Spinner late className="m-auto text-muted" aria-label={t("htmlBlock.loading", "加载中...")} />
        ) : (
          <p className="m-auto text-base text-muted">
            {source.hasFailed
              ? t("htmlBlock.loadFailed", "无法加载 HTML 内容")
              : t("htmlBlock.empty", "尚未关联 HTML 内容")}
          </p>
        )}
      </div>
      {canEdit && <HeightHandle {...resize} label={t("kivdataBlock.resizeHint", "拖拽调整高度")} />}
    </NodeViewWrapper>
  );
}
