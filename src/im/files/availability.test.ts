/*
 * Checks when an attachment counts as gone and how many requests that takes, with the server's
 * answers replaced one by one.
 */
import { expect, test, vi } from "vitest";
import { ApiError, apiService } from "#src/services/api.ts";
import { messageOf } from "../model/testing.ts";
import { checkAttachmentAvailability } from "./availability.ts";

test("a file is gone only when the server says so, and asked for once", async () => {
  const file = messageOf(1, { metadata: { message_ref: "m1", file_id: "f" } });
  // An error with status 0 says nothing about the file, so it stays "checking" and can be asked
  // for again.
  const call = vi.spyOn(apiService, "call").mockRejectedValueOnce(new ApiError("no answer", 0));
  expect(await checkAttachmentAvailability(file)).toMatchObject({ status: "checking" });

  call.mockResolvedValueOnce({ download_url: "/f" } as never);
  // Both checks start before the answer, and share one request.
  const both = await Promise.all([checkAttachmentAvailability(file), checkAttachmentAvailability(file)]);
  expect(both).toEqual(Array(2).fill({ status: "available", downloadUrl: "/f" }));

  const recalled = messageOf(2, { metadata: { message_ref: "m2", file_id: "g" } });
  call.mockRejectedValueOnce(new ApiError("gone", 404));
  expect(await checkAttachmentAvailability(recalled)).toMatchObject({ status: "unavailable" });
  await checkAttachmentAvailability(recalled);
  // One failed, one shared, one 404; the repeated check of the recalled file adds none.
  expect(call).toHaveBeenCalledTimes(3);
});
