import { useTranslation } from "react-i18next";
import { restoreFromEditor } from "#src/sharing/trashFromEditor.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { Button } from "#src/ui/button.tsx";

/** Says that the table went to the trash, to whoever was at work in it. */
export function TrashedNotice() {
  const { t } = useTranslation("table");
  const { tableId } = useTableSurface().session;
  const mayRestore = useTable(({ trashed }) => trashed?.mayRestore);
  return (
    <>
      {t("pane.trashed", "此表格已在回收站中")}
      {mayRestore && (
        <Button size="small" className="ml-3" onClick={() => void restoreFromEditor("kivdata", tableId)}>
          {t("context:library.restore", "恢复")}
        </Button>
      )}
    </>
  );
}
