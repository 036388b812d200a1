/*
 * Creates an empty table named after the file, imports the file into it, and returns its id and
 * title. A failed import deletes the table again and passes the error on, while a partial one
 * keeps it and tells the person what was left out.
 */
import { createElement } from "react";
import { TABLE } from "#protocol/api/table.ts";
import type { EditorCopy, EditorCopyPlace } from "#src/opening/editorCopies.ts";
import { apiService } from "#src/services/api.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { hasFailed, importTableFile } from "../data/transfer.ts";

const MAX_NAME = 100;
const MOST_SHOWN = 5;

/** Makes a table of a workbook, a list or JSON. Nobody gets half a table. */
export async function importNewTable(
  file: File,
  { organizationId: organization_id, spaceId: space_id }: EditorCopyPlace,
): Promise<EditorCopy> {
  // "plan.v2.xlsx" becomes "plan.v2". For ".csv" nothing would remain, so the whole file name is
  // used.
  const name = file.name.replace(/\.[^.]+$/, "").slice(0, MAX_NAME) || file.name;
  const table = await apiService.call(TABLE.CREATE, { body: { organization_id, space_id, name } });
  try {
    const done = await importTableFile(file, table.id);
    if (hasFailed(done)) throw new Error(done.error_summary || done.errors[0]?.message);
    // If all errors are of type "total", the first message is enough. Otherwise up to five are
    // listed in a warning that doesn't close by itself.
    if (done.errors.length > 0 && done.errors.every(({ type }) => type === "total"))
      toast.info(done.errors[0]!.message, { title: file.name });
    else if (done.errors.length > 0) {
      await loadTexts(["import"]);
      toast.warning(
        i18n.t("import:importDialog.notWhole", "「{{name}}」中的部分内容没有导入", { name: file.name }),
        {
          description: createElement(
            "ul",
            {},
            done.errors
              .slice(0, MOST_SHOWN)
              .map(({ message }) => createElement("li", { key: message }, message)),
          ),
          duration: Infinity,
        },
      );
    }
  } catch (error) {
    await apiService.call(TABLE.DELETE(table.id), { method: "DELETE" });
    throw error;
  }
  return { id: table.id, title: table.name };
}
