/*
 * Draws the bar above a table: sign and name, the view tabs, notes on why it cannot be changed,
 * and a menu for the table as a whole. Table, rights and people are read from the table's store,
 * so a change made elsewhere shows here without new props. Sheets and the history are only asked
 * for, through `onOpen` and `onHistory`; the parent renders them. Renaming and archiving go
 * through `tableInfo.ts`, and a failure of either is told in a toast.
 */
import { Archive, ArchiveRestore, FileDown, FileUp, History, KeyRound, RotateCw } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import type { TableView } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import { AskToEdit } from "#src/sharing/askForAccess.tsx";
import { EditorActions } from "#src/sharing/editorActions.tsx";
import type { Participant } from "#src/sharing/presenceAvatars.tsx";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { useShownView, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { ConnectionNote } from "#src/tables/panels/connectionNote.tsx";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { useInlineEdit } from "#src/ui/inlineEdit.tsx";
import { toast } from "#src/ui/toast.tsx";
import { TableIcon } from "./tableIcon.tsx";
import { archiveTable, renameTable } from "./tableInfo.ts";
import { ViewTabs } from "./viewTabs.tsx";

/** What opens over the table. */
export type OpenSheet =
  | { kind: "import" | "api" }
  /** The records of this view first. */
  | { kind: "export"; view: TableView };

interface TableBarProps {
  /**
   * An export brings along the view it starts from: the tab's own one when asked for on a tab, the
   * shown one when asked for in the menu.
   */
  onOpen: (sheet: OpenSheet) => void;
  onHistory: () => void;
}

/** What the table is called, its views, and what can be done with it as a whole. */
export function TableBar({ onOpen, onHistory }: TableBarProps) {
  const { t } = useTranslation("table");
  const { session } = useTableSurface();
  // May be missing, so the export entry checks it before it opens anything.
  const view = useShownView();
  const table = useTable((state) => state.table);
  const rights = useTable((state) => state.rights);
  // In a trashed table neither the connection note nor the offer to ask for editing is drawn.
  const isTrashed = useTable((state) => state.trashed !== null);
  const cursors = useTable((state) => state.people);
  // Reshaped outside the selector: one that built this array would return a new one at each call,
  // which could not be compared with the last by identity.
  const people = cursors.map(({ userId, name: userName, avatarUrl }): Participant => ({
    id: userId,
    name: userName,
    avatar: avatarUrl,
  }));
  const [isArchiving, setIsArchiving] = useState(false);
  // One edit state serves both the name button and the menu's rename entry, and both are tied to
  // `rights.fields`. While it is active the input takes the button's place.
  const rename = useInlineEdit();
  const name = table?.name ?? "";
  useTabLook(session.tableId, name, table?.icon);
  // Taken from the role and not from `rights`, because an archived table takes away the right to
  // edit while its manager must still be offered the way back.
  const canManage = table?.current_user_role === "manager";

  // The error is told and then thrown again. If the handler ended with the toast, the promise
  // would fulfil and the inline edit could not tell a refused name from a saved one.
  const saveName = (next: string) =>
    renameTable(session, next).catch((error: unknown) => {
      toast.error(failureText(error, t("pane.renameFailed", "重命名失败")));
      throw error;
    });
  // Serves both directions: `true` from the dialog, `false` from the button beside the archived
  // note. The error ends here, so neither caller has to catch it; the `try` covers the request as
  // well as the rebuild that follows it.
  const archive = async (isArchived: boolean) => {
    try {
      await archiveTable(session, isArchived);
    } catch (error) {
      toast.error(failureText(error, t("pane.archiveFailed", "更改归档状态失败")));
    }
  };

  return (
    <header className="@container/bar shrink-0 select-none">
      <div className="flex min-h-10 flex-wrap items-center gap-x-2 pr-2 pl-4 @max-[480px]/bar:pl-3">
        <TableIcon />
        {rename.isActive ? (
          <input
            {...rename.getInputProps(saveName)}
            aria-label={t("toolbar.tableNamePlaceholder", "表格名称")}
            maxLength={200}
            className="h-7 w-48 rounded-control border border-line bg-surface px-1.5 font-semibold"
          />
        ) : (
          <button
            type="button"
            disabled={!rights.fields}
            className="max-w-[min(256px,30%)] shrink-0 truncate font-semibold"
            onClick={() => rename.start(name, session.tableId)}
          >
            {name || t("context:label.untitledTable", "未命名表格")}
          </button>
        )}
        <div className="flex min-w-0 flex-1">
          <ViewTabs onExport={(exported) => onOpen({ kind: "export", view: exported })} />
        </div>
        {/* in a narrow bar below the rest, which would have no room */}
        <div className="flex items-center gap-2 empty:hidden @max-[640px]/bar:order-last @max-[640px]/bar:w-full @max-[640px]/bar:pb-1.5">
          {!isTrashed && <ConnectionNote />}
          {rights.reason === "archived" && (
            <span className="whitespace-nowrap text-muted">{t("pane.archived", "已归档，只能查看")}</span>
          )}
          {rights.reason === "archived" && canManage && (
            <Button size="small" icon={<ArchiveRestore size={14} />} onClick={() => void archive(false)}>
              {t("pane.unarchive", "取消归档")}
            </Button>
          )}
          {rights.reason === "viewer" && !isTrashed && (
            <>
              <span className="whitespace-nowrap text-muted">{t("pane.viewOnly", "仅可查看")}</span>
              <AskToEdit type="kivdata" id={session.tableId} />
            </>
          )}
        </div>
        <EditorActions
          type="kivdata"
          id={session.tableId}
          title={name}
          organizationId={table?.organization_id}
          people={people}
          canManage={canManage}
          onRename={rights.fields ? () => rename.start(name, session.tableId) : undefined}
          entries={[
            {
              label: t("toolbar.refresh", "刷新"),
              icon: <RotateCw size={16} />,
              // The empty `catch` keeps a failed rebuild from becoming an unhandled rejection.
              onSelect: () => void session.rebuild().catch(() => undefined),
            },
            table?.current_user_role !== "viewer" && {
              label: t("toolbar.tableHistory", "表格历史"),
              icon: <History size={16} />,
              onSelect: onHistory,
            },
            "separator",
            rights.records && {
              label: t("toolbar.import", "导入"),
              icon: <FileUp size={16} />,
              onSelect: () => onOpen({ kind: "import" }),
            },
            {
              label: t("toolbar.export", "导出"),
              icon: <FileDown size={16} />,
              // The entry stays in the menu even when no view is shown; choosing it then does
              // nothing.
              onSelect: () => view && onOpen({ kind: "export", view }),
            },
            {
              label: t("toolbar.apiInfo", "API 信息"),
              icon: <KeyRound size={16} />,
              onSelect: () => onOpen({ kind: "api" }),
            },
            "separator",
            canManage &&
              rights.reason !== "archived" && {
                label: t("pane.archive", "归档"),
                icon: <Archive size={16} />,
                // Only opens the question; the request goes out once the dialog is confirmed.
                // Going back takes one press without a question. The entry is left out once the
                // table is archived, where the bar offers the button to undo it instead.
                onSelect: () => setIsArchiving(true),
              },
          ]}
        />
      </div>
      <ConfirmDialog
        open={isArchiving}
        onOpenChange={setIsArchiving}
        title={t("pane.archiveTitle", "归档表格")}
        description={t("pane.archiveQuestion", "归档后「{{name}}」只能查看，可随时取消归档。", { name })}
        confirmText={t("pane.archive", "归档")}
        onConfirm={() => archive(true)}
      />
    </header>
  );
}

/** Has the table's tabs bear its name and sign, whoever has changed them. */
function useTabLook(id: string, title: string, icon: string | undefined): void {
  // An empty title is not passed on, so a tab keeps what it has until the name is known. For the
  // icon, `undefined` means not known yet and is skipped, while an empty string means there is
  // none: the call is then made without an `icon` key. `getState` is used because the bar needs
  // the two functions and should not render again with each change of the tabs.
  useEffect(() => {
    const { syncOpenResourceTabTitle, syncOpenResourceTabIcon } = useSpaceContextTabsStore.getState();
    if (title) syncOpenResourceTabTitle({ type: "kivdata", id, title });
    if (icon !== undefined) syncOpenResourceTabIcon({ type: "kivdata", id, ...(icon && { icon }) });
  }, [id, title, icon]);
}
