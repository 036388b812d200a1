/*
 * Checks that the hook lets go of its tracker once the order number is gone, so that a late
 * restart asks nothing.
 */
import { renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { usePaymentOrderTracker } from "./orderTracker.ts";

test("nobody asks for an order any more that is no longer followed", () => {
  const queryOrder = vi.fn(async () => ({ status: "paying" as const }));
  const { result, rerender } = renderHook(
    ({ orderNo }: { orderNo: string | undefined }) =>
      usePaymentOrderTracker({ orderNo, queryOrder, onTerminal: vi.fn() }),
    { initialProps: { orderNo: "1" as string | undefined } },
  );
  expect(queryOrder).toHaveBeenCalledTimes(1);
  // The effect's cleanup ends the tracker and empties the ref, so the restart below finds nothing
  // to start.
  rerender({ orderNo: undefined });
  result.current.restartPolling();
  expect(queryOrder).toHaveBeenCalledTimes(1);
});
