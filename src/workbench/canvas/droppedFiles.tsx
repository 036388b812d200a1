import type { DragEvent, ReactNode } from "react";
import { openStoredFile } from "#src/opening/storedFiles.ts";
import { directUpload } from "#src/services/directUpload.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { watchPlace } from "#src/shell/openTab.ts";
import { toast } from "#src/ui/toast.tsx";
import { beginTab, quickActionsIn } from "./tabCommands.ts";

/** Files from other programs that are let go over it open as tabs. */
export function FileDropArea({ context, children }: { context: TabContext; children: ReactNode }) {
  const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes("Files");
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- at the keyboard there is "Open file…"
    <div
      className="contents"
      onDragOver={(event) => {
        if (!hasFiles(event)) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = "copy";
      }}
      onDrop={(event) => {
        // what shows there may take them, as a document does with pictures
        if (event.defaultPrevented || !hasFiles(event)) return;
        event.preventDefault();
        const items = [...event.dataTransfer.items];
        // it looks like an empty file
        const isFolder = (item: DataTransferItem) => item.webkitGetAsEntry()?.isDirectory === true;
        for (const item of items) {
          const file = item.getAsFile();
          if (file && !isFolder(item)) void openDropped(file, context.tabScopeKey);
        }
        if (items.some(isFolder)) offerToChoose(context);
      }}
    >
      {children}
    </div>
  );
}

/** Offers to choose a dropped folder, as browsers don't tell where it lies. */
function offerToChoose(context: TabContext): void {
  const openFolder = quickActionsIn(context).find(({ type }) => type === "kivfolder");
  toast.info(i18n.t("context:file.folderDropped", "文件夹不能拖到这里"), {
    action: openFolder && {
      label: i18n.t(openFolder.labelKey),
      onClick: () => void beginTab(openFolder, context),
    },
  });
}

/** Browsers don't tell where a file lies, so that the tab shows a copy of it. */
async function openDropped(file: File, scopeKey: string): Promise<void> {
  const isStillHere = watchPlace(scopeKey);
  try {
    const { fileId } = await directUpload(file, file.name, { folder: "opened", module: "files" });
    openStoredFile({ fileId, name: file.name }, scopeKey, { silent: !isStillHere() });
  } catch (error) {
    toast.error(failureText(error, i18n.t("context:file.closed", "无法读取此文件")));
  }
}
