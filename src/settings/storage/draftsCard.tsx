/*
 * Measures the stored buckets, shows one row for each that holds something, and lets the person
 * list, export or clear it. A measurement passes from the query through the card to a row, which
 * talks to the bucket store by the bucket's id. Clearing either happens at once or is handed up as
 * a description that the panel's dialog shows and runs. After a clear, the parent's callback
 * measures again, and an emptied bucket then drops out of the list.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { TextKey } from "#src/locales/textKey.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { saveBlobWithDialog } from "#src/services/saveBlob.ts";
import {
  type BucketItem,
  clearBucket,
  exportBucket,
  getBucket,
  getBucketSize,
  listBucketItems,
  listBuckets,
  type StoredBucket,
} from "#src/services/storageBuckets.ts";
import { Button } from "#src/ui/button.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { Clearing } from "./clearDialog.tsx";
import { registerInputDraftsBucket } from "./inputDraftsBucket.ts";
import { StorageRow } from "./storageRow.tsx";
import { tellCleared, tellFailure } from "./tell.ts";

/**
 * The card owns no dialog: onClear hands the request to the parent, and onCleared has to start the
 * new measurement there.
 */
interface DraftsCardProps {
  onClear: (clearing: Clearing) => void;
  onCleared: () => Promise<void>;
}

/** The name of the entry that stands for all drafts in one file. */
const ALL_DRAFTS = "drafts:aggregated";

// Runs when the module loads, so the bucket is registered before the card first measures. Loading
// the module again does no harm, since an id that is already registered is skipped.
registerInputDraftsBucket();

/** What this window's rooms keep here and nobody else has: words that were never sent or saved. */
export function DraftsCard({ onClear, onCleared }: DraftsCardProps) {
  const { t } = useTranslation("storage-manager");
  // The parent invalidates this same key after a clear, so both places must change together. Until
  // a first result arrives the list is empty and the card renders nothing.
  const { data: kept = [] } = useQuery({ queryKey: ["kept-drafts"], queryFn: measureBuckets, staleTime: 0 });
  if (kept.length === 0) return null;
  return (
    <ListCard
      title={t("bucketDisplay.drafts.title", "未保存的草稿")}
      aside={t("bucketDisplay.drafts.description", "只保存在这台电脑上")}
      action={
        getBucket(ALL_DRAFTS) && (
          <Button size="small" variant="ghost" onClick={() => void save(ALL_DRAFTS)}>
            {t("actions.export", "导出")}
          </Button>
        )
      }
    >
      {kept.map(({ bucket, bytes, itemCount }) => (
        <Drafts
          key={bucket.id}
          bucket={bucket}
          bytes={bytes}
          count={itemCount}
          onClear={onClear}
          onCleared={onCleared}
        />
      ))}
    </ListCard>
  );
}

/**
 * The count is undefined for a bucket whose measurement gives none. The row mentions a count from
 * 2 upwards.
 */
interface DraftsProps extends DraftsCardProps {
  bucket: StoredBucket;
  bytes: number;
  count: number | undefined;
}

function Drafts({ bucket, bytes, count, onClear, onCleared }: DraftsProps) {
  const { t } = useTranslation("storage-manager");
  // Null means collapsed. An empty array still counts as open, so the next press collapses it.
  const [items, setItems] = useState<BucketItem[] | null>(null);
  const { id, clearFn, exportFn, listFn, requiresConfirmation } = bucket;
  // An id without an entry in the table falls back to the bucket's own name and warnings. With an
  // entry, its warnings win even when that list is empty.
  const known = BUCKET_TEXTS[id];
  const name = known ? t(known.name) : bucket.displayName;
  const show = async () => {
    try {
      setItems(items ? null : await listBucketItems(id));
    } catch {
      toast.error(t("errors.listFailed", "加载列表失败"));
    }
  };
  const clear = async () => {
    try {
      // The result is told first, then the open list is closed because its items are gone, and
      // last comes the new measurement, which may remove this row.
      tellCleared((await clearBucket(id)).freedBytes);
      setItems(null);
      await onCleared();
    } catch (error) {
      tellFailure(error);
      // Thrown again so that the dialog awaiting this promise learns of the failure. The path
      // without a dialog swallows it, as the toast has already told it.
      throw error;
    }
  };
  // Without a confirmation the promise is returned, which keeps the row's button busy until the
  // clear ends. Otherwise the press just opens the dialog, and clear runs on confirming.
  const ask = () =>
    requiresConfirmation === "none"
      ? clear().catch(() => undefined)
      : onClear({
          name,
          confirmation: requiresConfirmation,
          isData: bucket.category === "data",
          willFree: bytes,
          warnings: known ? known.warnings.map((warning) => t(warning)) : (bucket.warnings ?? []),
          note: known?.note && t(known.note),
          ...(exportFn && { save: () => void save(id) }),
          run: clear,
        });
  return (
    <>
      <StorageRow
        name={name}
        description={count !== undefined && count > 1 ? t("itemCount", { count }) : undefined}
        bytes={bytes}
        action={clearFn && { label: t("actions.clear", "清理"), run: ask }}
      >
        {listFn && (
          <Button size="small" variant="ghost" aria-expanded={items !== null} onClick={() => void show()}>
            {items ? t("actions.collapse", "收起") : t("actions.listItems", "查看明细")}
          </Button>
        )}
      </StorageRow>
      {items?.map((item) => (
        <li key={item.id} className="flex gap-4 py-1.5 pr-28 pl-8 text-sm text-muted">
          <span className="min-w-0 flex-1 truncate">{item.label ?? item.id}</span>
          {item.bytes !== undefined && <span className="tabular-nums">{formatFileSize(item.bytes)}</span>}
        </li>
      ))}
    </>
  );
}

interface BucketTexts {
  name: TextKey;
  warnings: readonly TextKey[];
  /** What helps in place of clearing. */
  note?: TextKey;
}

/** The registry tells names in one language only. */
const BUCKET_TEXTS: Partial<Record<string, BucketTexts>> = {
  "chat:input-drafts": { name: "storage-manager:bucketDisplay.messages.name", warnings: [] },
  "kivcode:file-drafts": {
    name: "storage-manager:bucketDisplay.fileDrafts.name",
    warnings: ["storage-manager:bucketDisplay.fileDrafts.warning"],
  },
  "kivdoc:offline-drafts": {
    name: "storage-manager:bucketDisplay.documentDrafts.name",
    warnings: ["storage-manager:bucketDisplay.documentDrafts.warning"],
    note: "storage-manager:bucketDisplay.documentDrafts.hint",
  },
  "kivdata:offline-edits": {
    name: "storage-manager:bucketDisplay.tableEdits.name",
    warnings: ["storage-manager:bucketDisplay.tableEdits.warning"],
    note: "storage-manager:bucketDisplay.tableEdits.hint",
  },
  "kivslide:offline-overflow": {
    name: "storage-manager:bucketDisplay.deckEdits.name",
    warnings: ["storage-manager:bucketDisplay.deckEdits.warning"],
    note: "storage-manager:bucketDisplay.deckEdits.hint",
  },
};

/** Measures the buckets, and leaves out those in which there is nothing. */
async function measureBuckets() {
  // The measurements run side by side. The async callback also turns an error thrown at once into
  // a rejection of that one bucket.
  const all = listBuckets().map(async (bucket) => ({ bucket, ...(await getBucketSize(bucket.id)) }));
  const measured = await Promise.allSettled(all);
  // A bucket that fails to measure is left out and does not take the others with it. With results
  // of 0 bytes, 300 bytes and a rejection, one row of 300 bytes remains.
  return measured.flatMap((one) => (one.status === "fulfilled" && one.value.bytes > 0 ? [one.value] : []));
}

/**
 * Failures end here in a toast, so callers can drop the promise without an unhandled rejection.
 */
async function save(id: string): Promise<void> {
  try {
    const { data, filename, mimeType } = await exportBucket(id);
    await saveBlobWithDialog(new Blob([data as BlobPart], { type: mimeType }), filename);
  } catch (error) {
    tellFailure(error);
  }
}
