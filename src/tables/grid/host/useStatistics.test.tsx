/*
 * Runs the statistics hook on a test table under fake timers, to show that sums recover from a
 * silent server and keep up with steady changes by others at the cost of few requests.
 */
import { act, renderHook } from "@testing-library/react";
import type { ReactNode } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TableScope, useShownView, useTable } from "#src/tables/data/scope.tsx";
import { openTestTable } from "#src/tables/data/testing.ts";
import { useStatistics } from "./useStatistics.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("sums follow while others never stop working, without asking for each change", async () => {
  const { session, server } = openTestTable({
    records: 20,
    fields: [{}, { field_type: "number" }],
    view: { column_meta: { f1: { statistic: "Max" } } },
  });
  const surface = session.surface("pane");
  const wrapper = ({ children }: { children: ReactNode }) => (
    <TableScope surface={surface}>{children}</TableScope>
  );
  const { result } = renderHook(
    () =>
      useStatistics(
        useTable(({ fields }) => fields),
        useShownView(),
        "en-US",
      ),
    { wrapper },
  );
  // Timers and the promises behind them run inside act, so the hook has rendered their results
  // before the next expectation.
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  await pass(500);
  expect(result.current.total["f1"]).toMatch(/\d/);

  // nothing else may change for hours after this
  server.isSilent = true;
  server.editAsOther("r1", "f1", 1_000_000);
  // The silence outlasts the 2 seconds after which sums are read again; the 5 seconds that follow
  // are the wait before another try.
  await pass(3_000);
  server.isSilent = false;
  await pass(5_000);
  expect(result.current.total["f1"]).toMatch(/1,000,000$/);
  server.requests.length = 0;

  // which nothing may wait for
  vi.setSystemTime(Date.now() - 3_600_000);
  // Fifty changes 100 ms apart last 5 seconds, which leaves room for only a few reads spaced by 2
  // seconds. The sum shown at the end may therefore lag behind 1,000,050. The spacing is measured
  // by performance.now, so setting back the date doesn't stretch it.
  for (let value = 1_000_001; value <= 1_000_050; value++) {
    server.editAsOther("r1", "f1", value);
    await pass(100);
  }
  expect(result.current.total["f1"]).toMatch(/1,000,0[34]\d$/);
  expect(server.requests.filter((request) => request === "statistics").length).toBeLessThan(5);
});
