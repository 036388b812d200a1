/*
 * Checks how typed amounts are read, how yuan and usage percentages are shown, and how an order is
 * followed until it ends. The amount tests are tables of inputs and results. The order tests share
 * one helper that feeds scripted answers to the tracker and gathers what it reports, while a fake
 * clock stands in for minutes of waiting.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { OrderStatus } from "#protocol/api/payment.ts";
import { formatYuan } from "#src/services/figures.ts";
import { typedAmount, usagePercent } from "./amounts.ts";
import { type OrderTracking, trackOrder } from "./orderTracker.ts";

describe("amounts", () => {
  // Each row holds the typed text, then the result with a point and with a comma as the decimal
  // sign. "1.234" has three decimals for the first and is refused, but is 1234 for the second. The
  // rows built from a bare list have no results, so both readings must be undefined.
  it.each([
    ["100", "100", "100"],
    ["19.90", "19.90", "19.90"],
    ["0.01", "0.01", "0.01"],
    ["9999999.99", "9999999.99", "9999999.99"],
    ["12,50", "12.50", "12.50"],
    ["１２", "12", "12"],
    ["1,234.50", "1234.50", "1234.50"],
    ["1.234,50", "1234.50", "1234.50"],
    ["1.234", undefined, "1234"],
    ...["", "0", "0.00", "1e3", "0.001", "-5", "12,50,", "1,2,3", "12345678"].map((typed) => [typed]),
  ])("“%s” is %s for those who write 1.5, and %s for those who write 1,5", (typed = "", ...amounts) => {
    expect(typedAmount(typed, ".")).toBe(amounts[0]);
    expect(typedAmount(typed, ",")).toBe(amounts[1]);
  });

  it.each([
    ["zh-CN", "¥1,234.50"],
    ["de-DE", "¥1.234,50"],
    // a plain sign would mean yen
    ["ja-JP", "CN¥1,234.50"],
  ])("are yuan in %s: %s", (language, words) => {
    expect(formatYuan("1234.5", language)).toBe(words);
  });

  // 150 of 100 stops at 100, 1 of 200 is 0.5 and rounds up to 1, and 1 of 300 rounds down to 0. An
  // allowance of zero must not lead to a division that yields NaN.
  it.each([
    ["0", "0", 0],
    ["150", "100", 100],
    ["1", "300", 0],
    ["1", "200", 1],
    [undefined, "500", 0],
  ])("%s of %s credits are %i percent", (consumed, included, percent) => {
    expect(usagePercent(consumed, included)).toBe(percent);
  });
});

describe("an order that is paid elsewhere", () => {
  // The fake clock moves Date along with the timers, so an expiry time and the ticking that checks
  // it stay in step.
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  // Starts a tracker with its default limits: 3 seconds between questions, 120 questions, 3 errors
  // in a row. The first question has already been asked when this returns.
  function follow(answers: (OrderStatus | Error)[], { seconds }: { seconds?: number } = {}) {
    const shown = {} as OrderTracking;
    const ends: OrderStatus[] = [];
    const queryOrder = vi.fn(async () => {
      // The last answer is never taken off the list, so it repeats for as long as the tracker
      // asks.
      const answer = answers.length > 1 ? answers.shift()! : answers[0]!;
      if (answer instanceof Error) throw answer;
      return { status: answer };
    });
    const tracker = trackOrder({
      orderNo: "1",
      ...(seconds !== undefined && { expiredAt: new Date(Date.now() + seconds * 1_000).toISOString() }),
      queryOrder,
      onTerminal: (status) => void ends.push(status),
      onChange: (change) => void Object.assign(shown, change),
    });
    return { shown, ends, queryOrder, tracker };
  }

  it("is asked about until it has ended, which is told once", async () => {
    const { shown, ends, queryOrder } = follow(["paying", "paying", "completed"]);
    // The questions fall at 0, 3 and 6 seconds; the rest of the minute shows that no fourth one
    // follows.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(shown).toMatchObject({ status: "completed", stoppedBy: null });
    expect(ends).toEqual(["completed"]);
    expect(queryOrder).toHaveBeenCalledTimes(3);
  });

  it("is left alone after 120 questions, until somebody wants to know again", async () => {
    const { shown, queryOrder, tracker } = follow(["paying"]);
    // The 120th question comes at 357 seconds, and the attempt at 360 only reports the timeout.
    await vi.advanceTimersByTimeAsync(600_000);
    expect(shown.stoppedBy).toBe("timeout");
    expect(queryOrder).toHaveBeenCalledTimes(120);
    // A restart asks before it first waits, so the clock needn't move for call 121.
    tracker.restart();
    expect(shown.stoppedBy).toBeNull();
    expect(queryOrder).toHaveBeenCalledTimes(121);
    tracker.end();
  });

  it("is given up after three failures in a row, not after four with an answer between them", async () => {
    const fault = new Error("away");
    // The third answer sets the count of errors back to zero, so calls 4, 5 and 6 are the three in
    // a row.
    const { shown, queryOrder } = follow([fault, fault, "paying", fault]);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(shown).toMatchObject({ status: "paying", stoppedBy: "failures", error: fault });
    expect(queryOrder).toHaveBeenCalledTimes(6);
  });

  it("counts as paid when that happened in its last second", async () => {
    // Time runs out at 2 seconds, which cancels the question due at 3. One last question follows 3
    // seconds later, at 5, and gets "completed".
    const { shown, ends } = follow(["paying", "completed"], { seconds: 2 });
    expect(shown.secondsLeft).toBe(2);
    await vi.advanceTimersByTimeAsync(10_000);
    expect(ends).toEqual(["completed"]);
  });

  it("has ended when the server can't say otherwise", async () => {
    // The last question fails, so the tracker settles on "expired" by itself and doesn't call
    // onTerminal, which is kept for the server's word.
    const { shown, ends } = follow(["paying", new Error("away")], { seconds: 2 });
    await vi.advanceTimersByTimeAsync(10_000);
    expect(shown.status).toBe("expired");
    expect(ends).toEqual([]);
  });

  it("changes nothing any more once another one has taken its place", async () => {
    // The first answer is still on its way when the tracker ends, so it must be dropped on
    // arrival.
    const { shown, ends, tracker } = follow(["completed"]);
    tracker.end();
    await vi.advanceTimersByTimeAsync(10_000);
    expect(shown.status).toBe("paying");
    expect(ends).toEqual([]);
  });
});
