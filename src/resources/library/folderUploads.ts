/*
 * Makes folders on the server for folders picked or dropped from this computer and uploads their
 * files into them. Both ways in lead to `uploadFolder`, which creates a folder, queues its files,
 * goes down into its subfolders and then waits for all uploads together. `tellEnd` counts how they
 * ended and either reports the result or takes away a folder that got nothing. Requests and
 * messages after a wait depend on the account still being the one that began.
 */
import { COLLECTION } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import { fileOfEntry } from "#src/services/droppedEntries.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { labelled } from "#src/services/phrases.ts";
import { useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { toast } from "#src/ui/toast.tsx";
import type { FolderTarget } from "../place.ts";
import { tellLists } from "../serverChanges.ts";
import { chosenFolder, countIn, droppedFolder, type LocalFolder } from "./localFolder.ts";
import { type Upload, uploadFiles, whenUploaded } from "./uploads.ts";

/** Folders of this computer become folders of a library, with all that lies in them. */

const log = createLogger("FolderUploads");

export async function importFolder(files: readonly File[], target: FolderTarget): Promise<void> {
  const folder = chosenFolder(files);
  if (folder) await uploadFolder(folder, target);
}

/** Files lie directly in the target afterwards, folders as folders. */
export async function uploadDropped(transfer: DataTransfer, target: FolderTarget): Promise<void> {
  // the browser forgets them as soon as the drop is over
  const items = [...transfer.items].filter(({ kind }) => kind === "file");
  // Has to happen before the first `await`, as do the files taken from the items below.
  const entries = items.map((item) => item.webkitGetAsEntry());
  // what doesn't lie on a disk, such as a picture of a web page, has no entry
  const pictures = items.flatMap((item, index) => (entries[index] ? [] : (item.getAsFile() ?? [])));
  try {
    const files = entries.filter((entry) => entry?.isFile) as FileSystemFileEntry[];
    // Loose files are only queued, not waited for. Pictures without an entry come first, then the
    // files read from the disk.
    uploadFiles([...pictures, ...(await Promise.all(files.map(fileOfEntry)))], target);
    // One folder after the other, each with its uploads finished before the next is read.
    // `uploadFolder` deals with its own failures, so what arrives in the `catch` below comes from
    // reading what was dropped or from queueing loose files.
    for (const entry of entries)
      if (entry?.isDirectory)
        await uploadFolder(await droppedFolder(entry as FileSystemDirectoryEntry), target);
  } catch (error) {
    log.error("what was dropped can't be read:", error);
    tellFailure(error);
  }
}

async function uploadFolder(folder: LocalFolder, target: FolderTarget): Promise<void> {
  // Taken before the first request, and asked again before each subfolder and before the end or a
  // failure is told.
  const isSameAccount = watchAccount();
  const { t } = i18n;
  const { files, hidden } = countIn(folder);
  // Ends before anything is created, so a folder with nothing to upload leaves no trace on the
  // server.
  if (files === 0) {
    toast.warning(t("context:library.importFolderHidden", "文件夹里没有文件，隐藏文件不会上传。"), {
      title: t("context:home.assetBrowser.importFolderEmpty", "没有可上传的文件"),
    });
    return;
  }
  try {
    const uploads = new Array<Upload>();
    let lost = 0;
    // Creates one folder and then what is in it. The folder must exist first, because its id is
    // the target of its files and the `parent_id` of its subfolders. Files are queued without
    // waiting, so the next folder is made while they are on their way.
    const make = async ({ name, files, folders }: LocalFolder, parentId: string | null): Promise<string> => {
      const { organizationId, spaceId } = target;
      // Names either the space or the organization, never both.
      const place = spaceId ? { space_id: spaceId } : { organization_id: organizationId };
      const body = { ...place, name, icon: "📁", parent_id: parentId };
      const { id } = await apiService.call(COLLECTION.CREATE, { body });
      tellLists();
      uploads.push(...uploadFiles(files, { ...target, collectionId: id }));
      // A failed subfolder costs its own files, which are added to `lost`. A failure further down
      // is caught by the call that makes the folder around it, so it isn't counted again higher
      // up. Only the outermost folder has no such `try`, and its failure ends the whole import.
      for (const each of folders)
        try {
          if (isSameAccount()) await make(each, id);
        } catch (error) {
          // the others come all the same
          log.warn("a folder in it was not made:", error);
          lost += countIn(each).files;
        }
      return id;
    };
    const id = await make(folder, target.collectionId);
    await whenUploaded(uploads);
    if (isSameAccount()) await tellEnd(folder.name, id, uploads, { hidden, lost });
  } catch (error) {
    log.warn("a folder was not uploaded:", error);
    if (isSameAccount()) tellFailure(error);
  }
}

/** A folder into which nothing came doesn't stay. */
async function tellEnd(
  folderName: string,
  id: string,
  uploads: readonly Upload[],
  { hidden, lost }: { hidden: number; lost: number },
) {
  const { t } = i18n;
  const countOf = (end: Upload["end"]) => uploads.filter((upload) => upload.end === end).length;
  // Files whose folder was never made count as failed, hidden and cancelled ones as skipped. With
  // 3 done, 1 failed, 1 cancelled, 2 hidden and 4 lost that gives success 3, failed 5 and skipped
  // 3.
  const [success, failed, cancelled] = [countOf("done"), countOf("failed") + lost, countOf("cancelled")];
  const counts = { folderName, success, failed, skipped: hidden + cancelled };
  log.info("a folder was uploaded", counts);
  if (success === 0) {
    const { tasks, removeTask } = useUploadQueueStore.getState();
    // The first error among this folder's own tasks, looked up before they are removed. Files lost
    // with a subfolder have no task and so give no reason.
    const reason = tasks.find((task) => task.error && uploads.some((upload) => upload.id === task.id))?.error;
    // nobody can try again what has no folder any more
    for (const upload of uploads) removeTask(upload.id);
    // The answer tells what went along with the folder. A check beforehand could be out of date by
    // the time of the deletion.
    const { trashed } = await apiService.call(COLLECTION.DELETE(id), { method: "DELETE" });
    // somebody has put something else into it meanwhile
    if (trashed > 0) await apiService.call(COLLECTION.RESTORE(id), { method: "POST" });
    tellLists();
    // Whoever cancelled every file knows why the folder is gone and gets no message.
    if (failed === 0) return;
    const key = "context:home.assetBrowser.importFolderFailedDesc";
    const text = t(key, "{{failed}} 个文件上传失败，已跳过 {{skipped}} 个", counts);
    toast.error(reason ? labelled(text, reason) : text, { title: whatFailed() });
    return;
  }
  const summary = t(
    "context:home.assetBrowser.importFolderSummaryDesc",
    "「{{folderName}}」：成功 {{success}}，失败 {{failed}}，跳过 {{skipped}}",
    counts,
  );
  // Skipped files alone don't turn the success into a warning.
  if (counts.failed === 0)
    toast.success(summary, { title: t("context:home.assetBrowser.importFolderSuccess", "文件夹上传成功") });
  else
    toast.warning(summary, {
      title: t("context:home.assetBrowser.importFolderPartialSuccess", "文件夹已部分上传"),
    });
}

/**
 * A function, so that the text is looked up in the language set when the message appears.
 */
const whatFailed = () => i18n.t("context:home.assetBrowser.importFolderFailed", "文件夹上传失败");

const tellFailure = (error: unknown) => toast.error(failureText(error, whatFailed()));
