/*
 * Checks how the finder falls back on the last known address and when it drops it, by swapping
 * what one fake call answers between lookups.
 */
import { expect, it } from "vitest";
import { BackendRefusal } from "./ownRequests.ts";
import { createStoredFiles } from "./storedFiles.ts";

it("finds a file where it was while the server is away, and not once it may no longer be read", async () => {
  let answer: () => unknown = () => ({ access_url: "http://backend/ship" });
  const find = createStoredFiles({ call: async () => answer() as never }, async () => "ann");
  expect(await find("ship")).toBe("http://backend/ship");
  answer = () => {
    throw new Error("no network");
  };
  expect(await find("ship")).toBe("http://backend/ship");
  await expect(find("crane")).rejects.toThrow("no network");
  // This call never settles, so the known address comes back only once the 1,500 ms timer has
  // fired.
  answer = () => new Promise(() => {});
  expect(await find("ship")).toBe("http://backend/ship");
  answer = () => {
    throw new BackendRefusal(403, "ACCESS_DENIED", "not yours");
  };
  await expect(find("ship")).rejects.toThrow("not yours");
  answer = () => {
    // The refusal deleted the entry, so the same network error now gets through.
    throw new Error("no network");
  };
  await expect(find("ship")).rejects.toThrow("no network");
});
