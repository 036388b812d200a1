/*
 * Drives the access request store without any UI: a notice goes in through `openConfirm`, and the
 * tests read the state that follows. The API call is mocked, first to fail and then to succeed, so
 * one request is followed through a failed approval and a retry.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { apiService } from "#src/services/api.ts";
import { useResourceAccessRequestStore } from "./useResourceAccessRequestStore.ts";

const store = () => useResourceAccessRequestStore.getState();
const notice = (metadata: object) => ({
  type: "resource_access_request",
  title: "",
  body: "",
  metadata: { resource_title: "编辑指南", by_name: "Ben", role: "viewer", ...metadata },
});
// The store outlives each test, so an open request would leak into the next.
beforeEach(() => store().close());

test("a request without its number opens nothing", () => {
  store().openConfirm(notice({ request_id: " " }));
  expect(store().open).toBe(false);
});

test("says what was asked for, whatever the document is called, and stays open when it fails", async () => {
  store().openConfirm(notice({ request_id: "r1" }));
  expect(store()).toMatchObject({ open: true, title: "Ben 申请查看「编辑指南」" });
  expect(store().body).toContain("viewer");

  const call = vi.spyOn(apiService, "call").mockRejectedValueOnce(new Error("busy"));
  await expect(store().approve()).rejects.toThrow("busy");
  expect(store()).toMatchObject({ open: true, isApproving: false, error: "批准失败，请稍后重试" });

  call.mockResolvedValueOnce({ role: "viewer", user_id: "b" });
  // Two approvals at once must share one call: with the failed one before, that makes two.
  await Promise.all([store().approve(), store().approve()]);
  expect(call).toHaveBeenCalledTimes(2);
  expect(store().open).toBe(false);
});
