/*
 * Makes the drafts of unsaved file edits appear as a storage bucket that can be listed, cleared
 * and exported. The items and the export both read through `list`, which has the waiting drafts
 * written out before it reads them back.
 */
import { getBucket, registerBucket } from "#src/services/storageBuckets.ts";
import { orNothing, unsentWork } from "#src/services/unsentWork.ts";
import { listFileDrafts } from "./drafts.ts";

const ID = "kivcode:file-drafts";

async function list() {
  // what was typed in the last seconds, too
  await (await import("./keepDrafts.ts")).keepAllDrafts();
  return orNothing(listFileDrafts());
}

/**
 * `bytes` counts UTF-8 bytes, not characters: "保存" is 6. The label is the last part of the path,
 * split at either kind of slash.
 */
const unsavedFiles = unsentWork(async () =>
  (await list()).map(({ path, text, clear }) => ({
    id: path,
    label: path.split(/[\\/]/).at(-1)!,
    bytes: new Blob([text]).size,
    metadata: { path },
    clear,
  })),
);

/** Shows in the storage settings what was written into files and not saved. */
export function registerFileDraftsBucket(): void {
  if (getBucket(ID)) return;
  registerBucket({
    id: ID,
    category: "data",
    group: "business-app",
    displayName: "未保存的文件改动",
    description: "写在文件中、尚未保存的内容",
    warnings: ["尚未保存的内容会永久丢失"],
    ...unsavedFiles,
    exportFn: async () => ({
      filename: "norvane-files.json",
      mimeType: "application/json",
      data: JSON.stringify(
        (await list()).map(({ path, text }) => ({ path, text })),
        null,
        2,
      ),
    }),
  });
}
