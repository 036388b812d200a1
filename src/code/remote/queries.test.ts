/*
 * Checks how a folder listing is read and how its failures are named, with the API call replaced
 * by a spy that is restored after each test.
 */
import { afterEach, expect, test, vi } from "vitest";
import { ApiError, apiService } from "#src/services/api.ts";
import { listRemoteDir, RemoteFolderError } from "./queries.ts";

afterEach(() => vi.restoreAllMocks());

test("what isn't an entry is left out of a folder", async () => {
  // Only the last one has both a name and a path. Its size is a string, not a number, so it is
  // read as 0.
  const entries = [null, "a", { name: "a" }, { path: "/a", name: "" }, { name: "b", path: "/b", size: "1" }];
  vi.spyOn(apiService, "call").mockResolvedValue({ entries });
  expect(await listRemoteDir("s1", "/")).toEqual({
    entries: [{ name: "b", path: "/b", isDirectory: false, size: 0, modifiedAt: null }],
    truncated: false,
  });
  vi.spyOn(apiService, "call").mockResolvedValue({});
  expect(await listRemoteDir("s1", "/")).toEqual({ entries: [], truncated: false });
});

test.each([
  ["by its name", new ApiError("Late", 409, { error_code: "TASK_TIMEOUT" }), "TASK_TIMEOUT"],
  ["by its status where it has no name", new ApiError("Bad gateway", 502), "HTTP_502"],
  ["as one of the network where nobody answered", new ApiError("Gone", 0), "NETWORK_ERROR"],
  ["as one of the network where nothing was sent", new Error("No host"), "NETWORK_ERROR"],
])("a failure is known %s", async (_how, error, code) => {
  vi.spyOn(apiService, "call").mockRejectedValue(error);
  // Turns the rejection into a value, so that its class and its fields can both be checked; a
  // listing that succeeded would fail the first check.
  const failure = await listRemoteDir("s1", "/").catch((thrown: unknown) => thrown);
  expect(failure).toBeInstanceOf(RemoteFolderError);
  expect(failure).toMatchObject({ code, message: error.message });
});
