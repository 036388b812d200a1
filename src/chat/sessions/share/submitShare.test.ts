/*
 * Checks which request id `submitShare` sends when a share is repeated. The API service's `call`
 * is spied on, so the tests decide how requests end and read the ids from the bodies that were
 * sent.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { ApiError, apiService } from "#src/services/api.ts";
import { submitShare } from "./submitShare.ts";

const choice = { organizationId: "o", sessionId: "s", recipientUserId: "ben", tier: "view" } as const;
const handOver = { ...choice, tier: "continue" } as const;
const listen = () => vi.spyOn(apiService, "call");
let call: ReturnType<typeof listen>;
/**
 * Lists the ids in the order of the calls, so they can be compared by position.
 */
const sentIds = () =>
  call.mock.calls.map(([, options]) => (options!.body as { client_request_id: string }).client_request_id);

beforeEach(() => {
  // An id left in storage by an earlier test would otherwise be picked up again for the same
  // choice.
  sessionStorage.clear();
  call = listen();
});

test("a share is tried again under its id, and a further one gets an id of its own", async () => {
  // Only the first call fails. Its id is kept and sent again by the second, whose success clears
  // it, so the third has to get a new one.
  call.mockRejectedValueOnce(new Error("the answer was lost"));
  call.mockResolvedValue({ id: "share", version: 1, conversation_id: "c" } as never);
  await expect(submitShare(choice)).rejects.toThrow("the answer was lost");
  await submitShare(choice);
  await submitShare(choice);
  const [first, second, third] = sentIds();
  expect(second).toBe(first);
  expect(third).not.toBe(first);
});

test("a hand-over that a large file holds up goes on under the same id, without that file", async () => {
  const data = { filename: "film.mp4", size_bytes: 90_000_000, limit_bytes: 52_428_800 };
  const tooLarge = new ApiError("too large", 413, { code: "FILE_TOO_LARGE", data });
  // The first answer ends as "tooLarge" and not as an error. It leaves the id pending, which is
  // why the second try repeats it.
  call.mockRejectedValueOnce(tooLarge).mockResolvedValue({ id: "continuation", version: 1 } as never);
  expect(await submitShare(handOver)).toEqual({ kind: "tooLarge", file: data });
  expect(await submitShare(handOver, { skipOversizedFiles: true })).toMatchObject({ kind: "handedOver" });
  const [first, second] = sentIds();
  expect(second).toBe(first);
  expect(call.mock.calls[1]![1]!.body).toMatchObject({ skip_oversized_files: true });
});
