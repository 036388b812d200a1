/*
 * Checks that a value kept in the window outlasts the reset for a failed token refresh, but not
 * the one for a logout.
 */
import { expect, test } from "vitest";
import { runAllResetActions } from "./resets.ts";
import { keepInWindow, readFromWindow } from "./windowMemory.ts";

test("the next person in this window finds nothing of the last one, unless a session only expired", async () => {
  keepInWindow("form", { name: "half a" });
  await runAllResetActions("token_refresh_failed");
  expect(readFromWindow("form")).toEqual({ name: "half a" });
  await runAllResetActions("logout");
  expect(readFromWindow("form")).toBeUndefined();
});
