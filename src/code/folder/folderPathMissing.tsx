/*
 * Explains that a folder can't be reached and offers to look again or, for some folders, to choose
 * another place. Choosing runs through `chooseAgain`, then `moveOpenFiles` for folders that the
 * person added, then `onRelocated`, and last the forgetting of the old names. A cancelled choice
 * changes nothing, and a failure is shown within the notice, so the person can try again.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { createLogger } from "#src/services/log.ts";
import { pathBelow } from "#src/services/paths.ts";
import { listUnsavedResources } from "#src/shell/unsavedResources.ts";
import { relocateSpace } from "#src/spaces/changeSpace.ts";
import { chooseWorkFolder } from "#src/spaces/chooseFolder.ts";
import { resolveSpaceWorkingDir } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { moveOpenFiles } from "./moveOpenFiles.ts";

const log = createLogger("KivFolder");

export interface FolderPathMissingStateProps {
  /**
   * Normalized by the pane; serves as the old place when open files move, and as the start for
   * choosing a new one.
   */
  rootPath: string;
  /** A folder that the person added, or the one in which the workspace works. Others only come back by themselves. */
  relocateMode: "user" | "workspace" | undefined;
  spaceId: string | null;
  onRetry: () => void;
  onRelocated: (rootPath: string) => void;
}

/** Shows in place of a folder that isn't there any more. */
export function FolderPathMissingState({
  rootPath,
  relocateMode,
  spaceId,
  onRetry,
  onRelocated,
}: FolderPathMissingStateProps) {
  const { t } = useTranslation("context");
  // Read anew in each render, not subscribed to, so the hint follows changes only when something
  // else renders this component.
  const hasUnsaved = listUnsavedResources().some(
    ({ type, id }) => type === "file" && pathBelow(rootPath, id),
  );
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string>();
  const relocate = async () => {
    setBusy(true);
    // Clears the message of an earlier attempt, so it doesn't stand beside the new one.
    setFailure(undefined);
    try {
      const path = await chooseAgain(relocateMode, spaceId, rootPath);
      // Open files move before the tab does, so the view that mounts for the new path finds the
      // unsaved words there. In "workspace" mode this is false, and no files are moved here.
      const forgetOld = path && relocateMode === "user" && moveOpenFiles(rootPath, path);
      if (path) onRelocated(path);
      // Has to come after `onRelocated`: the old names may go once nothing shows them any more.
      if (forgetOld) await forgetOld();
    } catch (error) {
      // The log gets the error's name alone; its message, which may hold a path, goes to the
      // person.
      log.warn("user relocate failed", (error as Error).name);
      setFailure((error as Error).message || t("folder.errors.relocateFailed", "重新选择目录失败"));
    }
    // Reached after success, cancelling and failure alike, as the catch above doesn't rethrow.
    setBusy(false);
  };
  return (
    <div className="m-auto w-full max-w-120 p-4">
      <StatusNotice
        tone="warning"
        title={t("folder.pathMissing.title", "目录不可访问")}
        description={
          <>
            <p>
              {t(
                "folder.pathMissing.description",
                "目录可能被移动、改名或删除，或外置盘未挂载。请重试，或重新选择目录。",
              )}
            </p>
            <p className="mt-1 truncate font-mono text-sm" title={rootPath}>
              {rootPath}
            </p>
            {hasUnsaved && (
              <p className="mt-1">
                {t("folder.pathMissing.unsavedKept", "未保存的改动会保留，找到目录后继续。")}
              </p>
            )}
            {failure && (
              <p role="alert" className="mt-1 text-danger">
                {failure}
              </p>
            )}
          </>
        }
      />
      <div className="mt-3 flex justify-end gap-2">
        <Button onClick={onRetry}>{t("folder.pathMissing.retry", "重试")}</Button>
        {relocateMode && (
          <Button loading={isBusy} onClick={() => void relocate()}>
            {relocateMode === "workspace"
              ? t("folder.pathMissing.gotoSettings", "重新选择工作目录…")
              : t("folder.pathMissing.reselect", "重新选择…")}
          </Button>
        )}
      </div>
    </div>
  );
}

/** Asks for another folder; answers nothing when the person changed their mind. */
async function chooseAgain(
  mode: FolderPathMissingStateProps["relocateMode"],
  spaceId: string | null,
  rootPath: string,
): Promise<string | undefined> {
  if (mode === "user") return (await chooseWorkFolder(rootPath))?.path;
  // The new directory is read after `relocateSpace` has succeeded, as that call answers whether it
  // happened, not where to.
  if (spaceId && (await relocateSpace(spaceId))) return resolveSpaceWorkingDir(spaceId);
  return undefined;
}
