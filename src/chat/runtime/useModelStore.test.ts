import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CatalogModel } from "#protocol/api/llm.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { pickModel, useModelStore } from "./useModelStore.ts";

const models = (...ids: string[]) => ids.map((id) => ({ id }) as CatalogModel);
const state = () => useModelStore.getState();
const listedIds = () => state().availableModels.map(({ id }) => id);

/** Each organisation's models as the server has them; what is missing is not answered. */
let server: Record<string, string[]>;
const apiRequest = vi.fn(async ({ url }: { url: string }) => {
  const ids = server[new URL(url).searchParams.get("organization_id")!];
  if (!ids) throw new Error("offline");
  return { status: 200, headers: {}, data: { success: true, data: { models: models(...ids) } } };
});

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  window.Norvane = { apiRequest };
  server = { a: ["one"], b: ["two"] };
});
afterEach(async () => {
  vi.useRealTimers();
  delete window.Norvane;
  await runAllResetActions("logout");
});

test("a catalogue that can't be read is asked for again, ever later, and then people hear why", async () => {
  server = {};
  const load = state().loadModels("a");
  // The pauses are 2, 4 and 8 seconds, 14,000 ms together: one millisecond earlier three requests
  // have failed and the fourth is still to come.
  await vi.advanceTimersByTimeAsync(13_999);
  expect([apiRequest.mock.calls.length, state().isLoadingModels]).toEqual([3, true]);
  await vi.advanceTimersByTimeAsync(1);
  await load;
  expect([apiRequest.mock.calls.length, state().isLoadingModels]).toEqual([4, false]);
  expect(state().modelLoadError).toBeTruthy();

  server = { a: ["one"] };
  // No list was ever loaded, so `modelsLoadedAt` is null and this goes through `loadModels`
  // without `force`.
  await state().refreshModelsIfStale();
  expect([listedIds(), state().modelLoadError]).toEqual([["one"], null]);
});

test("the organisation that was entered last has the list, also while another one's is still asked for", async () => {
  const old = server["a"]!;
  delete server["a"];
  const first = state().loadModels("a");
  // Lets the first request fail, so that the load of "a" is in its pause when "b" begins.
  await vi.advanceTimersByTimeAsync(0);
  server["a"] = old;
  await state().loadModels("b");
  // Wakes the load of "a", which finds that it is no longer the latest and ends without touching
  // the list.
  await vi.runAllTimersAsync();
  await first;
  expect([state().loadedOrganizationId, listedIds()]).toEqual(["b", ["two"]]);
});

test("a fresh list is not asked for again, a stale one is, and stays when nobody answers", async () => {
  await state().loadModels("a");
  server["a"] = ["one", "new"];
  await state().refreshModelsIfStale();
  expect(listedIds()).toEqual(["one"]);
  await state().refreshModelsIfStale({ force: true });
  expect(listedIds()).toEqual(["one", "new"]);

  // A list counts as fresh only below 30,000 ms, so at exactly that age it is asked for again.
  await vi.advanceTimersByTimeAsync(30_000);
  delete server["a"];
  // Both calls share one request, which fails: with the first load and the forced refresh that
  // makes three.
  await Promise.all([state().refreshModelsIfStale(), state().refreshModelsIfStale()]);
  expect([apiRequest.mock.calls.length, listedIds()]).toEqual([3, ["one", "new"]]);
});

test.each([
  [["chosen", "preferred"], "chosen"],
  [["gone", "preferred"], "preferred"],
  [["gone", null], "mine"],
])("the next message goes to the first of these that is still there: %j", (wishes, expected) => {
  const availableModels = models("first", "default", "mine", "preferred", "chosen");
  const defaults = { userDefaultModelId: "mine", defaultModelId: "default" };
  expect(pickModel({ availableModels, ...defaults }, ...wishes)?.id).toBe(expected);
  // Without wishes, and with a default that isn't listed, the catalogue's order decides.
  expect(pickModel({ availableModels, userDefaultModelId: null, defaultModelId: "gone" })?.id).toBe("first");
});
