import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { tellFieldsThatStayed } from "#src/tables/records/tableHistory.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { toast } from "#src/ui/toast.tsx";

export type UndoStep = "undo" | "redo";

/** Takes back what the person did in the table, by its keys, too, while they work there. */
export function useTableUndoRedo(isActive: boolean): (step: UndoStep) => Promise<void> {
  const { t } = useTranslation("table");
  const surface = useTableSurface();
  const { session } = surface;
  const mayChange = useTable(({ rights }) => rights.records);
  const isBusy = useTable(({ undo }) => undo.isBusy);
  const go = async (step: UndoStep) => {
    try {
      const answer = await session[step]();
      const { done, skipped } = answer;
      tellFieldsThatStayed(surface, answer);
      if (!done)
        toast.info(
          step === "undo"
            ? t("toolbar.noUndoOperations", "没有可撤销的操作")
            : t("toolbar.noRedoOperations", "没有可重做的操作"),
          // keys are pressed again and again
          { id: "table-undo" },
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
  const isEnabled = () =>
    isActive && mayChange && !isBusy && !isTableUndoExemptTarget(document.activeElement);
  useShortcut({ id: "table.undo", keys: "Mod+Z", run: () => void go("undo"), isEnabled });
  useShortcut({
    id: "table.redo",
    keys: ["Mod+Shift+Z", "Mod+Y"],
    run: () => void go("redo"),
    isEnabled,
  });
  return go;
}

function isTableUndoExemptTarget(element: Element | null): boolean {
  if (!(element instanceof HTMLElement)) return false;
  // the grid's own text area waits for a cell to be edited
  if (element.dataset["editing"] === "false") return false;
  return element.isContentEditable || element.matches("input, textarea");
}
