/*
 * Draws the menu for one view at a given point and turns each choice into a call. A single list of
 * entries is built on each render: the rights, the view's type, its lock and the number of views
 * decide which entries exist and which are disabled. Duplicating, pinning, locking and the like go
 * straight to the view actions. Renaming, editing, deleting and exporting are handed back to the
 * caller through callbacks, which keeps the inputs and dialogs for them out of the menu.
 */
import {
  ArrowLeftToLine,
  Copy,
  FileDown,
  Lock,
  LockOpen,
  Pencil,
  Pin,
  PinOff,
  Settings2,
  Trash2,
  UserRound,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import type { TableView } from "#protocol/tables/model.ts";
import { usePinnedViews } from "#src/tables/data/keptViews.ts";
import { useSurface, useTable } from "#src/tables/data/scope.tsx";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { useViewActions } from "./useViewActions.ts";

interface ViewActionsMenuProps {
  view: TableView;
  /**
   * Where the menu is anchored; ViewTabs passes the clientX and clientY of the mouse event.
   */
  at: { x: number; y: number };
  onClose: () => void;
  onRename: () => void;
  onEdit: () => void;
  onDelete: () => void;
  onExport: () => void;
}

/** What can be done with one view. What concerns this person alone is there for readers, too. */
export function ViewActionsMenu({
  view,
  at,
  onClose,
  onRename,
  onEdit,
  onDelete,
  onExport,
}: ViewActionsMenuProps) {
  const { t } = useTranslation("view");
  const actions = useViewActions();
  const views = useTable((state) => state.views);
  // Without this right, the entries that begin with it come out as false, which leaves pinning,
  // the personal switch and a grid's export.
  const mayChange = useTable(({ rights }) => rights.views);
  // The hook takes a list of ids and gives back the pinned ones among them, so asking for one id
  // gives either one or none.
  const isPinned = usePinnedViews([view.id]).length > 0;
  // The personal state belongs to the view that the surface shows, so the menu of another tab is
  // never ticked.
  const isPersonal = useSurface(({ viewId, personal }) => viewId === view.id && personal !== null);
  const { is_locked: isLocked } = view;
  return (
    <ContextMenu open onClose={onClose} anchorPosition={at} aria-label={view.name}>
      <ContextMenuEntries
        entries={[
          mayChange && {
            label: t("switcher.rename", "重命名视图"),
            icon: <Pencil size={16} />,
            disabled: isLocked,
            onSelect: onRename,
          },
          mayChange && {
            label: t("switcher.edit", "编辑视图"),
            icon: <Settings2 size={16} />,
            disabled: isLocked,
            onSelect: onEdit,
          },
          mayChange && {
            label: t("switcher.duplicate", "复制视图"),
            icon: <Copy size={16} />,
            onSelect: () => actions.duplicate(view),
          },
          {
            label: isPinned ? t("switcher.unpin", "取消固定") : t("switcher.pin", "固定视图"),
            icon: isPinned ? <PinOff size={16} /> : <Pin size={16} />,
            onSelect: () => actions.pin(view, !isPinned),
          },
          // others fill in a form: what only its author sees would be no change of it
          (view.view_type !== "form" || isPersonal) && {
            label: t("switcher.personal", "更改只对自己生效"),
            icon: <UserRound size={16} />,
            checked: isPersonal,
            onSelect: () => actions.togglePersonal(view),
          },
          view.view_type === "grid" && {
            label: t("switcher.export", "导出视图"),
            icon: <FileDown size={16} />,
            onSelect: onExport,
          },
          mayChange && {
            label: isLocked ? t("switcher.unlock", "解除锁定") : t("switcher.lock", "锁定视图"),
            icon: isLocked ? <LockOpen size={16} /> : <Lock size={16} />,
            // The one change to a locked view that must stay enabled, as otherwise nobody could
            // unlock it.
            onSelect: () => actions.toggleLock(view),
          },
          mayChange &&
            views[0]?.id !== view.id && {
              label: t("switcher.setFirst", "设为首个视图"),
              icon: <ArrowLeftToLine size={16} />,
              disabled: isLocked,
              // The entry is left out for the first view in the table's own order, which can
              // differ from the first tab when views are pinned.
              onSelect: () => actions.setFirst(view),
            },
          "separator",
          mayChange && {
            label: t("switcher.delete", "删除视图"),
            icon: <Trash2 size={16} />,
            danger: true,
            disabled: isLocked || views.length < 2,
            onSelect: onDelete,
          },
        ]}
      />
    </ContextMenu>
  );
}
