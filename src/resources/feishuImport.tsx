import { useState } from "react";
import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";
import { readFromWindow } from "#src/services/windowMemory.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { RUNNING_IMPORT } from "./imports/runningImport.ts";
import type { FolderTarget } from "./place.ts";

const FeishuImportDialog = late(() => import("./imports/feishuImportDialog.tsx"));
const ImportPanels = late(() => import("./imports/importPanels.tsx"));

const useFeishuDialogStore = create<{ target: FolderTarget | null }>()(() => ({ target: null }));

registerStoreReset("feishu-dialog", useFeishuDialogStore);

/** Shows what somebody can bring into this folder from their Feishu. */
export const openFeishuImport = (target: FolderTarget): void => useFeishuDialogStore.setState({ target });

/** Stands in the window's frame: an import goes on wherever its person is, and also after a reload. */
export function FeishuImportHost() {
  const { target } = useFeishuDialogStore();
  const [last, setLast] = useState(target);
  const [opened, setOpened] = useState(0);
  const [isNeeded, setNeeded] = useState(() => readFromWindow(RUNNING_IMPORT) === true);
  if (target && target !== last) {
    setLast(target);
    setOpened(opened + 1);
    setNeeded(true);
  }
  if (!isNeeded) return null;
  // it says the same while it closes
  const shown = target ?? last;
  return (
    <LateParts>
      {shown && (
        <FeishuImportDialog
          key={opened}
          target={shown}
          open={target !== null}
          onClose={() => useFeishuDialogStore.setState({ target: null })}
        />
      )}
      <ImportPanels />
    </LateParts>
  );
}
