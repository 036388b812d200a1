import { createLogger } from "#src/services/log.ts";
import { registerBucket } from "#src/services/storageBuckets.ts";

const log = createLogger("kivdoc");

const load = () => import("./unsentWords.ts");

/** Shows in the storage settings what was written in documents and no server has. */
export function registerOfflineDraftsBucket(): () => void {
  if (typeof indexedDB === "undefined") return () => undefined;
  try {
    return registerBucket({
      id: "kivdoc:offline-drafts",
      category: "data",
      group: "business-app",
      displayName: "KivDoc 离线草稿",
      description: "你正在编辑、还没成功保存到云端的 KivDoc 文档（断网或崩溃时的本地副本）。最多保留 7 天。",
      warnings: [
        "所有还没成功保存到云端的文档编辑会永久丢失，最多可累积到 7 天的写作量",
        "已经成功保存的文档不会受影响（你账号下的文档列表保留）",
        "若你最近有断网编辑、或 App 崩溃后没重新打开过对应文档，请先打开等它同步完再清理",
      ],
      requiresConfirmation: "soft",
      sizeFn: async () => (await load()).unsentWords.sizeFn(),
      listFn: async () => (await load()).unsentWords.listFn(),
      clearFn: async (options) => (await load()).unsentWords.clearFn(options),
      exportFn: async () => (await load()).exportUnsentWords(),
    });
  } catch (error) {
    log.warn("[kivdoc] storage-manager bucket registration skipped:", error);
    return () => undefined;
  }
}
