/*
 * Checks the parts of the Feishu import that need no window: reading and choosing nodes, browsing
 * with a faked api, merging a task's result into the items, and the store of relation scans.
 * Several statuses are often compared as one list or one string, where each position belongs to
 * the call or item at the same position.
 */
import { expect, it, vi } from "vitest";
import type { FeishuImportResult, FeishuImportTask } from "#protocol/api/feishu.ts";
import { createFeishuBrowse, DRIVE_ROOT } from "./feishuBrowse.ts";
import { type FeishuBrowseNode, feishuSelectionState, normalizeFeishuBrowseNode } from "./feishuNodes.ts";
import { describeFeishuImportProgress, type FeishuImportItem, mergeFeishuTask } from "./feishuProgress.ts";
import { useRelationScanJobStore } from "./useRelationScanJobStore.ts";

const names = { bitable: "B", docx: "D", folder: "F", wiki_space: "S", wiki_node: "N" };
/**
 * An entry as the server might list it. The id doubles as the token, and `more` is spread last, so
 * it can replace any field.
 */
const listed = (id: string, import_kind: string | null, more = {}) => ({
  id,
  token: id,
  import_kind,
  selectable: true,
  expandable: import_kind === "bitable",
  ...more,
});

it("reads what the server lists, and knows how much of it is chosen", () => {
  expect(normalizeFeishuBrowseNode({ id: " " }, names)).toBeUndefined();
  // The number 7 becomes the string "7", the kind "sheet" becomes null and can't be selected, and
  // the missing name is filled from `names`, here with "N".
  expect(normalizeFeishuBrowseNode({ id: 7, import_kind: "sheet" }, names)).toMatchObject({
    id: "7",
    name: "N",
    import_kind: null,
    selectable: false,
    has_child: null,
  });
  const targets = [listed("app", "bitable"), listed("doc", "docx")] as FeishuBrowseNode[];
  const tables = { app: ["a", "b"].map((table_id) => ({ table_id, name: table_id })) };
  const stateOf = (keys: string[], known: Parameters<typeof feishuSelectionState>[2] = tables) =>
    feishuSelectionState(new Set(keys), targets, known);
  // The targets are the bitable "app" with tables a and b, and the document "doc". Both tables
  // without the document are "indeterminate", and adding "docx/doc" makes it "checked". With app:a
  // chosen but no tables known, nobody can tell whether that is all, hence "indeterminate" again.
  // An empty list of targets is "unchecked".
  expect([
    stateOf([]),
    stateOf(["app:a", "app:b"]),
    stateOf(["app:a", "app:b", "docx/doc"]),
    stateOf(["app:a"], {}),
    feishuSelectionState(new Set(), [], {}),
  ]).toEqual(["unchecked", "indeterminate", "checked", "indeterminate", "unchecked"]);
});

it("asks for each place once, and for the tables of a bitable before all of them are chosen", async () => {
  const api = {
    getFeishuDriveRoot: vi.fn(async () => ({ folder_token: "root" })),
    listFeishuDriveFolder: vi.fn(async () => ({
      items: [listed("app", "bitable", { name: "Plan" })] as never,
    })),
    listFeishuWikiSpaces: vi.fn(),
    listFeishuWikiNodes: vi.fn(),
    listFeishuBitableTables: vi.fn(async () => [{ table_id: "t", name: "Tasks" }]),
  };
  const browse = createFeishuBrowse("org", api, { names, noDrive: "none" });
  // The second load finds the place in `loading` and returns at once, so the folder is listed a
  // single time.
  await Promise.all([browse.load({ id: DRIVE_ROOT }), browse.load({ id: DRIVE_ROOT })]);
  expect(api.listFeishuDriveFolder).toHaveBeenCalledOnce();
  await browse.toggle(browse.store.getState().children[DRIVE_ROOT]!);
  // Two kinds of key look alike here: "app:t" is table t of the bitable "app", while "app:app" is
  // the prefix `app:` with the bitable's own token.
  expect(browse.store.getState()).toMatchObject({
    selection: new Set(["app:t"]),
    names: { "app:t": "Tasks", "app:app": "Plan" },
    loading: new Set(),
  });
  // a place that couldn't be read isn't empty, and is asked for again
  const lost = createFeishuBrowse("org", api, { names, noDrive: "none" });
  // An empty folder_token and no token leave no drive to list, so load records the error "none"
  // and stores no children. The next load therefore asks again and gets "root".
  api.getFeishuDriveRoot.mockResolvedValueOnce({ folder_token: "" });
  await lost.load({ id: DRIVE_ROOT });
  expect(lost.store.getState()).toMatchObject({ error: "none", children: {} });
  await lost.load({ id: DRIVE_ROOT });
  expect(lost.store.getState().children[DRIVE_ROOT]).toHaveLength(1);
});

it("shows how each table and document of an import stands", () => {
  const item = (key: string, status: FeishuImportItem["status"] = "pending"): FeishuImportItem => ({
    key,
    tableKey: key,
    itemKind: key.startsWith("docx") ? "docx" : "table",
    batchId: "1",
    name: key,
    status,
  });
  // The last item repeats the key "a:1" in batch 2, to show that merging a task into batch 1
  // leaves other batches pending.
  const items = [item("a:1"), item("a:2"), item("docx/1"), item("docx/2"), { ...item("a:1"), batchId: "2" }];
  const told = (status: FeishuImportTask["status"], result: object | null) => {
    const merged = mergeFeishuTask(items, "1", { status, result: result as FeishuImportResult }, texts);
    return merged.map((one) => one.status).join(" ");
  };
  const texts = { failed: "failed", notMade: "not made" };
  const first = { created_tables: [{ app_token: "a", table_id: "1" }] };
  expect(told("queued", { phase: "phase_a" })).toBe("pending pending pending pending pending");
  // The result names only a:1, so that is done, and a:2 as the next in line is running.
  expect(told("running", { phase: "phase_a", ...first })).toBe("done running pending pending pending");
  // Once the documents have their turn, the tables are over: a:2 counts as done although
  // created_tables doesn't name it, and the first document is running.
  expect(told("running", { phase: "docs", ...first })).toBe("done done running pending pending");
  expect(told("done", { phase: "done", ...first })).toBe("done error error error pending");
  expect(told("failed", first)).toBe("done error error pending pending");

  const progress = (phase: string, ...statuses: FeishuImportItem["status"][]) =>
    describeFeishuImportProgress(
      "running",
      statuses.map((status) => item("a:1", status)),
      0,
      phase,
    );
  expect(progress("phase_a", "done", "running")).toMatchObject({ kind: "running", done: 1, total: 2 });
  // The phase is written in capitals and is still recognised.
  expect(progress("PHASE_C", "done")).toEqual({ kind: "postprocess", step: "link_data" });
  expect(describeFeishuImportProgress("done", [item("a:1", "error"), item("a:2", "done")], 0, null)).toEqual({
    kind: "partial",
  });
});

it("a scan goes on without the tables that somebody skips, and one of them alone holds the dialog", () => {
  const scans = useRelationScanJobStore.getState();
  const start = () =>
    scans.startTask({
      source: "feishu",
      title: "Scan",
      items: ["a", "b"].map((key) => ({ key, name: key })),
    });
  const [first, second] = [start(), start()];
  // The later start takes the dialog over from the first.
  expect([first, second].map((id) => scans.isHoldingDialog(id))).toEqual([false, true]);
  scans.cancelItem(second, "a");
  expect(scans.markTaskRunning(second)).toBe(true);
  expect(scans.getActiveItemKeys(second)).toEqual(["b"]);
  scans.skipItem(second, "b");
  const find = () => useRelationScanJobStore.getState().tasks.find(({ id }) => id === second);
  // With a cancelled and b skipped, no table is left to scan, which ends the task in an error.
  // Completing it afterwards still succeeds and names both keys as excluded.
  expect(find()?.status).toBe("error");
  expect(scans.completeTask(second)).toEqual({ ok: true, shouldResume: true, excludedKeys: ["a", "b"] });
  expect(find()?.items.map(({ status }) => status)).toEqual(["cancelled", "skipped"]);
  expect(scans.failTask("gone", "why").ok).toBe(false);
});
