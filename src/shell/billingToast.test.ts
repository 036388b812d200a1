/*
 * Sends refusal codes through showBillingErrorToast and checks the toast and the settings page its
 * button opens. The helper refuse sets whether payments are on, shows the toast and presses its
 * button at once, so each test reads the outcome from one object.
 */
import { beforeEach, expect, it } from "vitest";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { ApiError } from "#src/services/api.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { getMessageController } from "#src/ui/toast.tsx";
import { showBillingErrorToast } from "./billingToast.ts";
import { useSettingsSpaceStore } from "./useSettingsSpaceStore.ts";

// The organisation is "o1" here and in the query key that refuse fills; the two must match. The
// reset keeps an earlier case's toast from being taken for the newest.
beforeEach(() => {
  fillAccountsPort({ organizationId: () => "o1" });
  getMessageController().reset();
});

function refuse(code: string, { sells = true } = {}) {
  queryClient.setQueryData(["organization-services", "o1"], { payments: { enabled: sells } });
  const isTold = showBillingErrorToast(new ApiError("Refused.", 402, { code }));
  const item = getMessageController().getVisibleItems().at(-1);
  if (item?.action && "onClick" in item.action) item.action.onClick();
  return { isTold, item, page: useSettingsSpaceStore.getState().route?.section };
}

// The toast's variant "destructive" appears as type "error" on the visible item.
it.each([
  ["INSUFFICIENT_BALANCE", "warning", 5_000, "wallet"],
  ["ENTITLEMENT_DOCUMENT_LIMIT_EXCEEDED", "error", 8_000, "membership"],
  ["ENTITLEMENT_STORAGE_LIMIT_EXCEEDED", "error", 8_000, "storage"],
  ["MEMBER_DAILY_LIMIT", "error", 8_000, "usage"],
  ["BILLING_BLOCKED", "error", 10_000, "wallet"],
])("%s leads to where it can be helped", (code, type, duration, page) => {
  const shown = refuse(code);
  expect(shown.item).toMatchObject({ type, duration });
  expect(shown.page).toBe(page);
});

// This code normally leads to "membership"; with payments off the same button must open "usage".
it("sends nobody to buy where nothing is sold", () => {
  expect(refuse("ENTITLEMENT_TABLE_LIMIT_EXCEEDED", { sells: false }).page).toBe("usage");
});

it("leaves other failures to whoever met them", () => {
  expect(refuse("NOT_FOUND")).toMatchObject({ isTold: false, item: undefined });
});
