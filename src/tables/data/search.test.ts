/*
 * Drives the cell search of a surface on a test table, with fake timers so that its waits of 250
 * ms after typing and 2,000 ms after a change by others pass at once. Each test opens its own
 * table, types words, steps through the hits or edits cells as somebody else, and then compares
 * the store and the requests that reached the server. Time has to be advanced after each such
 * change, or the store still holds the earlier answer.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createCellSearch } from "./search.ts";
import { openTestTable } from "./testing.ts";
import { search } from "./views.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function open(records = 1_000) {
  const { session, server } = openTestTable({ records, fields: [{}, { field_type: "number" }] });
  const surface = session.surface("pane");
  await vi.advanceTimersByTimeAsync(500);
  const cells = createCellSearch(surface);
  const stop = cells.follow();
  const find = async (text: string) => {
    // One search per character with no time between, so each restarts the typing wait and only the
    // full text is asked for.
    for (const length of Array.from(text).keys())
      search(surface, { text: text.slice(0, length + 1), fieldId: null, hidesOthers: false });
    await vi.advanceTimersByTimeAsync(500);
  };
  const state = () => {
    const { hits, current, total } = cells.store.getState();
    return { at: hits[current]?.id, current, total, read: hits.length };
  };
  return { surface, server, cells, stop, find, state };
}

const searches = (requests: readonly string[]) => requests.filter((request) => request === "search").length;

test("asks once for what was typed, and goes round through all hits, reading further ones on the way", async () => {
  const { surface, server, cells, find, state } = await open();
  await find("订单");
  const { total } = state();
  expect(searches(server.requests)).toBe(1);
  expect(total).toBeGreaterThan(50);
  const first = state().at;
  await cells.go(-1);
  expect(state().current).toBe(state().read - 1);
  // This comes back to the first hit only because all hits fit into one page; with more to come,
  // it would read on instead.
  await cells.go(1);
  expect(state().at).toBe(first);

  await find(" ");
  search(surface, { text: "1", fieldId: "f0", hidesOthers: false });
  await vi.advanceTimersByTimeAsync(500);
  expect(state()).toMatchObject({ current: 0, read: 200 });
  const all = state().total;
  for (let step = 0; step < all; step++) await cells.go(1);
  // every one was seen once, and the first one again
  expect(state()).toMatchObject({ current: 0, read: all });
});

test("keeps to the cell that is looked at while others work, and ends with the words", async () => {
  const { surface, server, cells, stop, find, state } = await open(100);
  await find("订单");
  await cells.go(1);
  const { at, total, current } = state();
  // Both cells stand before the one looked at, so its place grows while its id stays.
  server.editAsOther("r0", "f0", "订单 new");
  server.editAsOther("r1", "f0", "订单 new");
  await vi.advanceTimersByTimeAsync(3_000);
  expect(state().total).toBeGreaterThan(total);
  expect([state().at, state().current > current]).toEqual([at, true]);

  // while its pane is hidden nobody asks; afterwards all is as it was
  stop();
  server.editAsOther("r2", "f0", "订单 new");
  await vi.advanceTimersByTimeAsync(5_000);
  const seen = state().total;
  const stopAgain = cells.follow();
  await vi.advanceTimersByTimeAsync(3_000);
  expect([state().at, state().total]).toEqual([at, seen + 1]);

  vi.spyOn(console, "warn").mockReturnValue();
  server.isSilent = true;
  // Old hits stay while a new question loads; it is the failed request that empties them.
  await find("x");
  expect(state()).toEqual({ at: undefined, current: -1, total: 0, read: 0 });
  search(surface, null);
  const asked = searches(server.requests);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(searches(server.requests)).toBe(asked);
  stopAgain();
});

test("words that are put right where they were found lead nobody away, and the next hit is the one behind them", async () => {
  const { server, cells, find, state } = await open(100);
  await find("订单");
  const { hits } = cells.store.getState();
  const led = () => cells.store.getState().led;
  const putRight = async ({ id, field_id }: (typeof hits)[number]) => {
    const before = led();
    // The lost hit leaves the place one lower: 0 becomes -1, and the next step lands on 0, where
    // the old second hit now stands.
    server.editAsOther(id, field_id, "fine");
    await vi.advanceTimersByTimeAsync(3_000);
    expect(led()).toBe(before);
  };
  await putRight(hits[0]!);
  await cells.go(1);
  expect(state().at).toBe(hits[1]!.id);
  await cells.go(1);
  await putRight(hits[2]!);
  await cells.go(1);
  expect(state().at).toBe(hits[3]!.id);

  // Enter may come before the answer, which counts all the same
  server.delayMs = 500;
  // The request leaves after 250 ms and its answer takes 500 more, so the step below still moves
  // through the old hits.
  await find("1");
  await cells.go(1);
  const before = led();
  await vi.advanceTimersByTimeAsync(1_000);
  expect([state().current, led()]).toEqual([0, before + 1]);
});
