/*
 * Checks how panes are ranked and how long shared metrics live. The registry under test condenses
 * its state into a text of pane count and metric keys, so one comparison covers both.
 */
import { expect, test, vi } from "vitest";
import { createKeyedMetricsRegistry, describePanePriority, panePriorityScore } from "./paneRuntime.ts";

// The weights add up: 100 active, 20 visible, 4 not loading, 2 without error, 1 with metrics,
// which gives 127 in the first row.
test.for([
  [{ isPaneActive: true, isVisible: true }, true, 127, "active-pane"],
  [{ isVisible: true }, true, 27, "visible-pane"],
  [{}, false, 6, "recent-update"],
  [{ isLoading: true, hasError: true }, false, 0, "none"],
] as const)("a pane %o counts as %i", ([flags, hasMetrics, score, priority]) => {
  expect(panePriorityScore(flags, hasMetrics)).toBe(score);
  expect(describePanePriority(flags)).toBe(priority);
});

test("metrics go with the last pane that shows what they are about", () => {
  const registry = createKeyedMetricsRegistry({
    kind: "test",
    defaultMeta: { tableId: "" },
    mergeMeta: (meta, update) => ({ ...meta, ...update }),
    normalizeMetricKey: (key) => key || undefined,
    getMetricKeyFromMeta: ({ tableId }) => tableId || undefined,
    deriveSnapshot: (hosts, metrics) => `${hosts.length}: ${[...metrics.keys()].join()}`,
  });
  const listener = vi.fn();
  registry.subscribe(listener);
  registry.registerHost("one", { tableId: "a" });
  registry.registerHost("two", { tableId: "a" });
  registry.publishMetrics("a", { updatedAt: 1 });
  // An empty key normalizes to nothing, so this leaves no entry.
  registry.publishMetrics("", { updatedAt: 1 });
  registry.unregisterHost("one");
  expect(registry.getSnapshot()).toBe("1: a");
  // The last pane on "a" moves away, which drops its metrics though the pane stays.
  registry.updateHost("two", { tableId: "b" });
  expect(registry.getSnapshot()).toBe("1: ");
  const { length } = listener.mock.calls;
  // An unknown pane changes nothing, so listeners aren't called.
  registry.unregisterHost("nobody");
  expect(listener).toHaveBeenCalledTimes(length);
});
