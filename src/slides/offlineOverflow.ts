/*
 * Puts a bucket into the storage settings for slide edits that wait for upload, so that they can
 * be measured, listed, cleared and exported there. Registration happens at once, but the module
 * behind the four callbacks is imported only when one of them runs.
 */
import { createLogger } from "#src/services/log.ts";
import { registerBucket } from "#src/services/storageBuckets.ts";

const log = createLogger("kivslide");

const load = () => import("./sync/unsentDecks.ts");

/** Shows in the storage settings what was done in decks and no server has. */
export function registerOfflineOverflowBucket(): () => void {
  // Callers get a function back on each path and can call it without a check; without IndexedDB
  // there is nothing to undo.
  if (typeof indexedDB === "undefined") return () => undefined;
  try {
    return registerBucket({
      id: "kivslide:offline-overflow",
      category: "data",
      group: "business-app",
      displayName: "Norvane演示 未同步的演示文稿编辑",
      description: "断网 / 高峰协作时排队等上传、还没同步到云端的 PPT 编辑操作。",
      warnings: [
        "断网期间累积的 PPT 编辑操作（增删页 / 改元素 / 改主题等）会永久丢失",
        "若你最近编辑过 PPT 但没看到协作上线提示，请先打开对应演示文稿等待重连同步完再清理",
      ],
      requiresConfirmation: "soft",
      sizeFn: async () => (await load()).unsentDecks.sizeFn(),
      listFn: async () => (await load()).unsentDecks.listFn(),
      clearFn: async (options) => (await load()).unsentDecks.clearFn(options),
      exportFn: async () => (await load()).exportUnsentDecks(),
    });
  } catch (error) {
    // A failed registration is only logged, so the caller carries on without the bucket.
    log.warn("[kivslide] storage-manager bucket registration skipped:", error);
    return () => undefined;
  }
}
