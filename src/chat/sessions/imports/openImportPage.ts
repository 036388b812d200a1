/*
 * Opens the import page on a given tab, storing the tab first so the page can read it at once.
 */
import { create } from "zustand";
import { openTaskPage } from "#src/shell/taskPages.ts";
import { IMPORT_PAGE } from "../constants.ts";

type ImportTab = "import" | "history";

export const useImportPage = create<{ tab: ImportTab }>()(() => ({ tab: "import" }));

export function openImportPage(tab: ImportTab): void {
  useImportPage.setState({ tab });
  openTaskPage(IMPORT_PAGE);
}
