/*
 * Registers one bucket on import that stands for the draft buckets of several rooms. Its size is
 * the sum of theirs, and its export is one JSON file with their contents under their ids. The
 * rooms' buckets are looked up at each call, so they may be registered later or not at all.
 */
import {
  type BucketSize,
  exportBucket,
  type ExportFile,
  getBucket,
  getBucketSize,
  registerBucket,
} from "./storageBuckets.ts";

const ID = "drafts:aggregated";

/** Where rooms keep what was written and has not been sent or saved. */
const DRAFT_BUCKETS = [
  "chat:input-drafts",
  "kivcode:file-drafts",
  "kivdoc:offline-drafts",
  "kivdata:offline-edits",
  "kivslide:offline-overflow",
];

// This runs while the module loads, so ID has to be defined above it.
registerDraftsAggregatedBucket();

/** Lets people take all their unsaved drafts out in one file, whichever rooms keep them. */
function registerDraftsAggregatedBucket(): void {
  if (getBucket(ID)) return;
  registerBucket({
    id: ID,
    category: "data",
    group: "business-app",
    displayName: "未保存的草稿",
    description: "所有尚未发送或保存的内容",
    warnings: ["清除后草稿无法恢复"],
    hideFromList: true,
    sizeFn: measure,
    exportFn: exportAll,
  });
}

async function measure(): Promise<BucketSize> {
  const sizes = await Promise.all(present().map((id) => getBucketSize(id)));
  return {
    bytes: sizes.reduce((sum, { bytes }) => sum + bytes, 0),
    itemCount: sizes.reduce((sum, { itemCount = 0 }) => sum + itemCount, 0),
  };
}

async function exportAll(): Promise<ExportFile> {
  // One bucket that fails to export fails the whole file, so nobody gets an incomplete one
  // unawares.
  const files = await Promise.all(
    present("exportFn").map(async (id) => {
      const { filename, data } = await exportBucket(id);
      return [id, { filename, content: await new Response(data as BodyInit).text() }];
    }),
  );
  return {
    filename: "norvane-drafts.json",
    mimeType: "application/json",
    data: JSON.stringify(Object.fromEntries(files), null, 2),
  };
}

const present = (capability: "sizeFn" | "exportFn" = "sizeFn") =>
  DRAFT_BUCKETS.filter((id) => getBucket(id)?.[capability]);
