/*
 * Works out what the import panel shows from the server's reports on a task. One function lays a
 * report upon the queued items and returns a new list; the other condenses items, queue status and
 * task phase into a heading. Both are pure, and both rest on tables being imported before
 * documents.
 */
import type { FeishuDocumentChoice, FeishuImportTask, FeishuTableChoice } from "#protocol/api/feishu.ts";
import { ApiError } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { documentKey, tableKey } from "./feishuNodes.ts";

export interface FeishuImportItem {
  /** The item's key: another one in each batch. */
  key: string;
  /** The key of the table or the document. */
  tableKey: string;
  itemKind?: "table" | "docx";
  docToken?: string;
  batchId: string;
  name: string;
  status: "pending" | "running" | "done" | "error" | "skipped" | "cancelled";
  errorMessage?: string | undefined;
}

export type FeishuQueueStatus = "idle" | "running" | "done" | "error";

const isDocument = ({ itemKind }: FeishuImportItem) => itemKind === "docx";
/**
 * Errors, skips and cancellations count as settled too: no further work is expected on them.
 */
const isSettled = ({ status }: FeishuImportItem) => status !== "pending" && status !== "running";

interface MergeTexts {
  failed: string;
  notMade: string;
}

/** What the server tells of a task, laid upon the items of its batch; those of others stay as they are. */
export function mergeFeishuTask(
  items: readonly FeishuImportItem[],
  batchId: string,
  { status, result }: Pick<FeishuImportTask, "status" | "result">,
  texts: MergeTexts,
): FeishuImportItem[] {
  // Tables and documents share one map because their keys can't coincide. Each error is wrapped as
  // an `ApiError` so that `failureText` can word it; the server's own trimmed text comes next,
  // then the general one.
  const failures = new Map(
    [
      ...(result?.failed_tables ?? []).map((one) => [tableKey(one), one] as const),
      ...(result?.failed_documents ?? []).map((one) => [documentKey(one.doc_token), one] as const),
    ].map(([key, failed]) => [
      key,
      failureText(new ApiError(failed.error, 400, failed), failed.error.trim() || texts.failed),
    ]),
  );
  const keysOf = (
    tables: readonly FeishuTableChoice[] = [],
    documents: readonly FeishuDocumentChoice[] = [],
  ) => new Set([...tables.map(tableKey), ...documents.map(({ doc_token }) => documentKey(doc_token))]);
  const created = keysOf(result?.created_tables, result?.created_documents);
  const skipped = keysOf(result?.skipped_tables);
  const cancelled = keysOf(result?.cancelled_tables, result?.cancelled_documents);
  // Until the server names a phase, the task counts as creating tables.
  const phase = result?.phase ?? "phase_a";
  /** Whether the first document, or the first table, of those that aren't settled has had its turn. */
  const begun = new Set<boolean>();

  return items.map((item) => {
    if (item.batchId !== batchId) return item;
    const { tableKey: key } = item;
    const settle = (next: FeishuImportItem["status"], errorMessage?: string): FeishuImportItem => ({
      ...item,
      status: next,
      errorMessage,
    });
    // The order decides conflicts: a key reported as created is done even if it also appears among
    // the failures, and what the server names comes before what the item said earlier.
    if (created.has(key)) return settle("done");
    if (failures.has(key)) return settle("error", failures.get(key));
    if (skipped.has(key) || item.status === "skipped") return settle("skipped");
    if (cancelled.has(key) || item.status === "cancelled") return settle("cancelled");
    // A finished task should have accounted for each item, so one that it doesn't name counts as
    // not made.
    if (status === "done") return settle("error", texts.notMade);
    if (isSettled(item) || status === "queued") return item;
    // Tables and documents each have their own first item. With T1 created, T2, T3 and a document
    // open in "phase_a", T1 is done, T2 running, and T3 and the document are pending.
    const isFirst = !begun.has(isDocument(item));
    begun.add(isDocument(item));
    // Only the first open item of each kind takes the blame for a failed task; the ones after it
    // hadn't begun and go back to pending.
    if (status === "failed") return isFirst ? settle("error", texts.failed) : settle("pending");
    // tables come one after the other, and then the documents
    if (phase === (isDocument(item) ? "docs" : "phase_a")) return settle(isFirst ? "running" : "pending");
    // Outside its own phase, an open table is already past its turn, while an open document is
    // still waiting for it.
    return settle(isDocument(item) ? "pending" : "done");
  });
}

export type FeishuProgress =
  | { kind: "success" | "partial" | "error" }
  | { kind: "running" | "docs"; done: number; total: number; queued: number }
  | { kind: "postprocess"; step: "links" | "link_data" | "attachments" | "generic" };

const STEPS = { phase_b: "links", phase_c: "link_data", phase_d: "attachments" } as const;

/** What the panel's heading says. */
export function describeFeishuImportProgress(
  status: FeishuQueueStatus,
  items: readonly FeishuImportItem[],
  queued: number,
  taskPhase: string | null,
): FeishuProgress {
  const has = (wanted: FeishuImportItem["status"]) => items.some((item) => item.status === wanted);
  // Two done and one failed give "partial", a failure with nothing done gives "error". Skipped or
  // cancelled items alone still count as "success".
  if (status === "done") return { kind: has("error") ? (has("done") ? "partial" : "error") : "success" };
  if (status === "error") return { kind: "error" };
  const total = items.length;
  if (status !== "running") return { kind: "running", done: 0, total, queued };

  // Of five items with two done, one skipped, one failed and one running, this gives 3: failures
  // don't count as progress.
  const done = items.filter((item) => isSettled(item) && item.status !== "error").length;
  const phase = taskPhase?.toLowerCase() ?? "";
  // `Object.hasOwn` keeps a phase that happens to match an inherited property name from being
  // taken for a step.
  const step = Object.hasOwn(STEPS, phase) && STEPS[phase as keyof typeof STEPS];
  if (step) return { kind: "postprocess", step };
  const tables = items.filter((item) => !isDocument(item));
  // `every` is true for an empty list, so a batch of documents alone goes straight to "docs". For
  // the same reason the generic step below also asks that there be tables.
  const areTablesDone = tables.every(isSettled);
  const hasDocuments = items.some((item) => isDocument(item) && !isSettled(item));
  if (phase === "docs" || (areTablesDone && hasDocuments)) return { kind: "docs", done, total, queued };
  if (tables.length > 0 && areTablesDone) return { kind: "postprocess", step: "generic" };
  return { kind: "running", done, total, queued };
}
