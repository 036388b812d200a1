/*
 * Turns the host's measurement into rows for the storage list, with texts, sizes and, for some
 * buckets, a clear action. An action either clears at once or passes a request to the parent's
 * dialog, and both ways end in the same clear function. That one calls the host, tells the result
 * and has everything measured again, which brings new rows through the parent.
 */
import { useTranslation } from "react-i18next";
import type { ClearableBucket, DiskUse, HostBucket } from "#protocol/host/storage.ts";
import { norvane } from "#src/bridge/host.ts";
import type { Clearing } from "./clearDialog.tsx";
import type { StorageRowProps } from "./storageRow.tsx";
import { tellCleared, tellFailure } from "./tell.ts";

/** What lies in Norvane's folder, the largest first, and what has no name last. What people have made can't go from here. */
export function useHostRows(
  { buckets }: DiskUse,
  onClear: (clearing: Clearing) => void,
  onCleared: () => Promise<void>,
): StorageRowProps[] {
  const { t } = useTranslation("storage-manager");
  const { conversations, modelRequests } = buckets;
  async function clear(bucket: ClearableBucket): Promise<void> {
    try {
      // A missing bridge and an answer without a size both count as 0 bytes freed, and are told as
      // nothing to clear.
      const { freedBytes = 0 } = (await norvane()?.storageManager?.clear?.(bucket)) ?? {};
      tellCleared(freedBytes);
      await onCleared();
    } catch (error) {
      tellFailure(error);
      // Leaves the decision to the caller: the dialog receives the rejection, while the direct way
      // drops it.
      throw error;
    }
  }
  /** A bucket that is cleared without a question: it comes back by itself, or nobody misses it. */
  const atOnce = (bucket: ClearableBucket) => ({
    label: t("actions.clear", "清理"),
    // The row's button awaits this promise and does not catch, so the rejection has to end here.
    // The toast has been shown by then.
    run: () => clear(bucket).catch(() => undefined),
  });
  // The size is optional because clearing checkpoints keeps the newer states, so the bucket's full
  // size would promise too much. For the model requests it is passed on.
  const afterAsking = (
    bucket: ClearableBucket,
    clearing: Pick<Clearing, "name" | "warnings" | "willFree">,
  ) => ({
    label: t("actions.clear", "清理"),
    run: () => onClear({ ...clearing, confirmation: "soft", isData: false, run: () => clear(bucket) }),
  });

  // These two names are needed twice, in the row and in its dialog, and have to match.
  const states = t("topItems.checkpoint.label", "项目操作快照");
  const requests = t("bucketDisplay.modelRequests.name", "发送给模型的内容");
  // The Record type demands an entry for each bucket the host can report, so a new one fails the
  // type check until it has a text here. Entries without an action get no button.
  const rows: Record<HostBucket, Omit<StorageRowProps, "bytes">> = {
    documents: {
      name: t("bucketDisplay.documents.name", "文档、表格和文件"),
      description: t("bucketDisplay.documents.description", "可在云文档中删除"),
    },
    conversations: {
      name: t("topItems.conversation.label", "对话历史"),
      ...(conversations.count > 1 && {
        description: t("topItems.itemCount", { count: conversations.count }),
      }),
    },
    checkpoints: {
      name: states,
      description: t("bucketDisplay.checkpoints.description", "Agent 修改过的文件夹的早期状态"),
      action: afterAsking("checkpoints", {
        name: states,
        warnings: [t("bucketDisplay.checkpoints.warning", "90 天前的文件状态。更新的状态会保留。")],
      }),
    },
    modelRequests: {
      name: requests,
      description: t("bucketDisplay.modelRequests.description", "供开发者查看最近的模型请求"),
      action: afterAsking("modelRequests", {
        name: requests,
        willFree: modelRequests.bytes,
        warnings: [t("bucketDisplay.modelRequests.warning", "最近的模型请求记录。对话会保留。")],
      }),
    },
    webCache: {
      name: t("topItems.cache.label", "临时缓存"),
      description: t("topItems.cache.subtitle"),
      action: atOnce("webCache"),
    },
    log: {
      name: t("bucketDisplay.log.name", "日志"),
      description: t("bucketDisplay.log.description", "出现问题时有助于查找原因"),
      action: atOnce("log"),
    },
    other: {
      name: t("bucketDisplay.other.name", "其他数据"),
      description: t(
        "bucketDisplay.other.description",
        "窗口、设置，以及在这台电脑上使用 Norvane 的其他账号",
      ),
    },
  };
  // Empty buckets are filtered out before sorting, so 0 is below each remaining size and puts
  // "other" last. With log 5, other 900 and webCache 40 the order is webCache, log, other.
  const orderOf = (bucket: HostBucket) => (bucket === "other" ? 0 : buckets[bucket].bytes);
  return (Object.keys(rows) as HostBucket[])
    .filter((bucket) => buckets[bucket].bytes > 0)
    .toSorted((one, other) => orderOf(other) - orderOf(one))
    .map((bucket) => ({ ...rows[bucket], bytes: buckets[bucket].bytes }));
}
