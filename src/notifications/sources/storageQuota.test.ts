/*
 * Five calls leave two toasts, newest first: the repeated warning, the one after "critical" and
 * the unknown level don't exceed the highest rank shown.
 */
import { expect, test } from "vitest";
import { getMessageController } from "#src/ui/toast.tsx";
import { showStorageQuotaNotice } from "./storageQuota.ts";

test("each level of a filling storage is told once", () => {
  for (const level of ["warning", "warning", "critical", "warning", "odd"])
    showStorageQuotaNotice({ level, usage_percent: 95.6 });
  expect(
    getMessageController()
      .getItems()
      .map((item) => item.type),
  ).toEqual(["error", "warning"]);
});
