import { MessageSquareShare, Plus, Redo2, Search, Trash2, Undo2, X } from "lucide-react";
import { type RefObject, use, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { search } from "#src/tables/data/views.ts";
import { QueryBar } from "#src/tables/panels/queryBar.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Input } from "#src/ui/input.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { toast } from "#src/ui/toast.tsx";
import type { SelectionValue } from "../engine/types.ts";
import type { GridBodyHandle } from "./gridBody.tsx";
import { countRows, selectedRows } from "./selectedCells.ts";
import { sendToChat } from "./sendToChat.ts";

interface GridBarProps {
  isPaneActive: boolean;
  selection: SelectionValue;
  bodyRef: RefObject<GridBodyHandle | null>;
}

/** What the view asks for, or what can be done with the chosen rows; at the right what concerns all of them. */
export function GridBar({ isPaneActive, selection, bodyRef }: GridBarProps) {
  const { t } = useTranslation("table");
  const mayChange = useTable(({ rights }) => rights.records);
  const hasRows = selection.type === "Rows" && selection.ranges.length > 0;
  return (
    <div className="@container/grid flex h-9 shrink-0 items-center gap-2 px-3 select-none">
      <div className="flex min-w-0 flex-1 items-center overflow-clip">
        {hasRows ? <SelectedRows selection={selection} bodyRef={bodyRef} /> : <QueryBar />}
      </div>
      <RowSearch isPaneActive={isPaneActive} />
      {mayChange && <UndoButtons isPaneActive={isPaneActive} />}
      {mayChange && (
        <Button
          variant="ghost"
          icon={<Plus size={16} />}
          aria-label={t("toolbar.addRecord", "添加记录")}
          onClick={() => bodyRef.current?.addRow()}
        >
          <span className="@max-[680px]/grid:hidden">{t("toolbar.addRecord", "添加记录")}</span>
        </Button>
      )}
    </div>
  );
}

function SelectedRows({ selection, bodyRef }: Pick<GridBarProps, "selection" | "bodyRef">) {
  const { t } = useTranslation("table");
  const { rows } = useTableSurface();
  const mayChange = useTable(({ rights }) => rights.records);
  const pane = use(PanePlace);
  const count = countRows(selectedRows(selection, rows.count));
  return (
    <>
      <span className="px-2 whitespace-nowrap text-muted">
        {t("toolbar.selectedRows", "已选 {{count}} 行", { count })}
      </span>
      {pane && (
        <Button
          variant="ghost"
          icon={<MessageSquareShare size={16} />}
          onClick={() => bodyRef.current && void sendToChat(bodyRef.current.place(), selection, pane)}
        >
          {t("menu.sendToChat", "添加到对话")}
        </Button>
      )}
      {mayChange && (
        <Button
          variant="ghost"
          icon={<Trash2 size={16} />}
          onClick={() => bodyRef.current?.open({ kind: "deleteRecords", selection })}
        >
          {t("common:delete", "删除")}
        </Button>
      )}
    </>
  );
}

function UndoButtons({ isPaneActive }: { isPaneActive: boolean }) {
  const { t } = useTranslation("table");
  const { session } = useTableSurface();
  const { canUndo, canRedo, isBusy } = useTable((state) => state.undo);
  const go = async (step: "undo" | "redo") => {
    try {
      const { done, skipped } = await session[step]();
      if (!done)
        toast.info(
          step === "undo"
            ? t("toolbar.noUndoOperations", "没有可撤销的操作")
            : t("toolbar.noRedoOperations", "没有可重做的操作"),
        );
      else if (skipped.length > 0)
        toast.warning(
          t("toolbar.undoSkipped", "其他人改过的单元格保持不变：{{count}}", { count: skipped.length }),
        );
    } catch (error) {
      const failed =
        step === "undo" ? t("toolbar.undoFailed", "撤销失败") : t("toolbar.redoFailed", "重做失败");
      toast.error(failureText(error, failed));
    }
  };
  // texts that are being written have an undo of their own
  const isEnabled = () => isPaneActive && !isBusy && !isWriting();
  useShortcut({ id: "table.undo", keys: "Mod+Z", run: () => void go("undo"), isEnabled });
  useShortcut({
    id: "table.redo",
    keys: ["Mod+Shift+Z", "Mod+Y"],
    run: () => void go("redo"),
    isEnabled,
  });
  return (
    <>
      <IconButton
        label={t("toolbar.undo", "撤销")}
        disabled={!canUndo || isBusy}
        onClick={() => void go("undo")}
      >
        <Undo2 size={16} />
      </IconButton>
      <IconButton
        label={t("toolbar.redo", "重做")}
        disabled={!canRedo || isBusy}
        onClick={() => void go("redo")}
      >
        <Redo2 size={16} />
      </IconButton>
    </>
  );
}

function isWriting(): boolean {
  const { activeElement } = document;
  if (!(activeElement instanceof HTMLElement)) return false;
  // the grid's own text area waits for a cell to be edited
  if (activeElement.dataset["editing"] === "false") return false;
  return activeElement.isContentEditable || activeElement.matches("input, textarea");
}

/** Only rows in which the words are found show. */
function RowSearch({ isPaneActive }: { isPaneActive: boolean }) {
  const { t } = useTranslation("table");
  const surface = useTableSurface();
  const searched = useSurface((state) => state.search?.text);
  const [isOpen, setIsOpen] = useState(searched !== undefined);
  const input = useRef<HTMLInputElement>(null);
  const open = () => {
    flushSync(() => setIsOpen(true));
    input.current?.select();
  };
  const close = () => {
    setIsOpen(false);
    search(surface, null);
  };
  useShortcut({ id: "table.search", keys: "Mod+F", run: open, isEnabled: () => isPaneActive });
  const label = t("toolbar.search", "搜索");
  if (!isOpen)
    return (
      <IconButton label={label} onClick={open}>
        <Search size={16} />
      </IconButton>
    );
  return (
    <Input
      ref={input}
      size="small"
      icon={<Search size={14} />}
      aria-label={label}
      placeholder={t("toolbar.searchPlaceholder", "搜索…")}
      boxClassName="w-48"
      value={searched ?? ""}
      onChange={({ target: { value: text } }) => search(surface, { text, fieldId: null, hidesOthers: true })}
      onKeyDown={(event) => event.key === "Escape" && close()}
      trailing={
        <IconButton size="small" label={t("toolbar.searchClose", "关闭搜索")} onClick={close}>
          <X size={14} />
        </IconButton>
      }
    />
  );
}
