/*
 * Checks the counts that diagnostics keeps and which host the table monitor picks. The first test
 * sends three changes and one renderer error through counters that belong to the module, so its
 * exact totals need a module in which nothing has been counted before.
 */
import { expect, test, vi } from "vitest";
import { openTestTable } from "./testing.ts";
import { readEngineMetrics, reportRendererError, trackMutationLatency } from "./diagnostics.ts";
import { buildTableRuntimeMetrics, tableRuntimeMonitor } from "./tableRuntime.ts";

test("what fails among a table's changes is counted, told to the window, and still fails", async () => {
  const heard = vi.fn();
  window.addEventListener("norvane:table-engine-metrics", heard);
  await trackMutationLatency(async () => "done");
  await trackMutationLatency(async () => "done");
  await expect(trackMutationLatency(() => Promise.reject(new Error("no")))).rejects.toThrow("no");
  reportRendererError();
  // Renderer errors count among the tries but not as operations: (1 + 1) failures in (3 + 1) tries
  // make 50 percent.
  expect(readEngineMetrics().current.errorRate).toEqual({
    totalOperations: 3,
    operationErrors: 1,
    runtimeErrors: 1,
    ratePct: 50,
  });
  // Every change publishes once when it settles, the failed one too, and the renderer error once:
  // 3 + 1.
  expect(heard).toHaveBeenCalledTimes(4);
  expect(window.__NORVANE_TABLE_ENGINE_METRICS__?.current.inputLatencyMs.count).toBe(3);
});

test("of several open tables the monitor shows the one that the person is at, with its figures", () => {
  const { session } = openTestTable();
  const metrics = buildTableRuntimeMetrics(session.surface("pane"));
  tableRuntimeMonitor.registerHost("a", { tableId: "one", isVisible: true });
  tableRuntimeMonitor.registerHost("b", { tableId: "two", isVisible: true, isPaneActive: true });
  tableRuntimeMonitor.registerHost("c", { tableId: "two", isVisible: true });
  tableRuntimeMonitor.publishMetrics("two", metrics);
  const snapshot = () => tableRuntimeMonitor.getSnapshot();
  expect(snapshot()).toMatchObject({
    owner: { instanceId: "b" },
    ownerStrategy: "active-pane",
    metrics,
    mountedHostCount: 3,
    activePaneHostCount: 1,
  });
  // Host c shows the same table as b, so the figures stay; table "one" never had any published.
  tableRuntimeMonitor.unregisterHost("b");
  expect(snapshot()).toMatchObject({ owner: { instanceId: "c" }, metrics });
  tableRuntimeMonitor.unregisterHost("c");
  expect(snapshot()).toMatchObject({ owner: { instanceId: "a" }, metrics: null });
});
