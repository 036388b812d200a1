/*
 * Shows a whiteboard in a document as a head without a preview: its title, a button that opens the
 * board and, for those who may edit, one that takes the block out. Id and title come from the
 * node's attributes and go to openResource together with the pane's place.
 */
import { NodeViewWrapper, type ReactNodeViewProps } from "@tiptap/react";
import { ExternalLink, PenTool, Trash2 } from "lucide-react";
import { use } from "react";
import { useTranslation } from "react-i18next";
import { messageOf } from "#src/bridge/values.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { IconButton } from "#src/ui/button.tsx";
import { toast } from "#src/ui/toast.tsx";
import { BlockHead } from "./blockHead.tsx";
import { openResource } from "./openResource.ts";
import { CanEdit } from "./paneState.ts";

/** A block that leads to a whiteboard. */
export function CanvasBlockView({ node, deleteNode }: ReactNodeViewProps) {
  const { t } = useTranslation("kivdoc");
  const canEdit = use(CanEdit);
  const place = use(PanePlace);
  // Without the ?? a missing id would become the word "null" or "undefined" and pass the check in
  // open.
  const resourceId = String(node.attrs["canvasId"] ?? "");
  // With || an empty title gets the substitute name too, which ?? would let through.
  const title = String(node.attrs["title"] || t("canvasBlock.untitled", "未命名画布"));
  const open = () => {
    if (!resourceId) return;
    // The handler is called without being awaited, so a failure has to be caught and told here.
    openResource(place, { resourceType: "kivwhiteboard", resourceId, title }).catch((error: unknown) => {
      const failed = t("canvasBlock.navigateFailed", "无法打开画布");
      toast.error(failed, { title: failed, description: messageOf(error) });
    });
  };
  return (
    <NodeViewWrapper
      data-type="kivwhiteboard"
      className="kivwhiteboard-block my-3 rounded-card border border-line px-3 py-1"
    >
      <BlockHead icon={<PenTool size={16} />} title={title}>
        <IconButton label={t("canvasBlock.openInTab", "在新标签中打开")} onClick={open}>
          <ExternalLink size={16} />
        </IconButton>
        {canEdit && (
          <IconButton label={t("canvasBlock.delete", "删除")} onClick={() => deleteNode()}>
            <Trash2 size={16} />
          </IconButton>
        )}
      </BlockHead>
    </NodeViewWrapper>
  );
}
