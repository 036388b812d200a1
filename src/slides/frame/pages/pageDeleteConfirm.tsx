/*
 * Asks for confirmation and then deletes the page with the given id; a null id keeps the dialog
 * closed. The index is looked up from the store as the deck changes, so title and deletion follow
 * the page when it moves.
 */
import { useTranslation } from "react-i18next";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { editInStep } from "../../store/editInStep.ts";
import { useDeck, useSlideEditorStore } from "../../store/deckScope.tsx";

export interface PageDeleteConfirmProps {
  /** The id of the page, since others may move or delete it meanwhile. */
  pageId: string | null;
  onClose: () => void;
}

/** Asks before a page goes on which there is something. */
export function PageDeleteConfirm({ pageId, onClose }: PageDeleteConfirmProps) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  // This is -1 once the page is gone: the title then shows a question mark, and confirming deletes
  // nothing.
  const place = useSlideEditorStore(
    ({ presentation }) => presentation?.pages.findIndex(({ id }) => id === pageId) ?? -1,
  );
  return (
    <ConfirmDialog
      open={pageId !== null}
      onOpenChange={(open) => !open && onClose()}
      title={t("page.deleteConfirm.title", "确认删除第 {{index}} 页？", {
        index: place < 0 ? "?" : place + 1,
      })}
      description={t("page.deleteConfirm.desc", "该页包含内容，删除后可通过撤销 (Ctrl/Cmd+Z) 恢复。")}
      cancelText={t("common.cancel", "取消")}
      confirmText={t("common.delete", "删除")}
      variant="destructive"
      restoreFocusOnClose
      onConfirm={() => {
        if (place >= 0) editInStep(deck, ({ deletePage }) => deletePage(place));
      }}
    />
  );
}
