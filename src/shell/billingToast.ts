/*
 * Turns failures with a known billing code into a toast whose button opens the settings page that
 * helps. Both exported functions look the code up in REFUSALS and get their button from actionFor,
 * so a toast and a dialog lead to the same place for the same code. The table holds text keys,
 * which are translated only when a refusal is shown. Many entries spread a shared refusal, so a
 * change to credits or quota also reaches the entries built on it.
 */
import { isServiceOn } from "#src/accounts/organizationServiceSwitch.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { type ToastOptions, toast } from "#src/ui/toast.tsx";
import { useSettingsSpaceStore } from "./useSettingsSpaceStore.ts";

interface Refusal {
  title: TextKey;
  /** The text that explains the refusal. Without one the server's words say more, such as how many the plan allows. */
  description?: TextKey;
  variant: ToastOptions["variant"];
  duration: number;
  /** The page where the refusal can be helped. */
  way?: { label: TextKey; page: "wallet" | "membership" | "storage" | "usage" };
}

/**
 * Without "as const" the page would widen to string and no longer fit the pages that Refusal
 * allows.
 */
const recharge = { label: "common:billing.goRecharge", page: "wallet" } as const;
const upgrade = { label: "common:billing.goUpgrade", page: "membership" } as const;
const viewUsage = { label: "common:billing.viewUsage", page: "usage" } as const;

const credits: Refusal = {
  title: "common:billing.insufficientCreditsTitle",
  description: "common:billing.insufficientCreditsDesc",
  variant: "warning",
  duration: 5_000,
  way: recharge,
};
/**
 * Has no description, so the failure's own text is shown. Entries that spread it take over the
 * variant, the 8 seconds and the way to upgrade unless they name their own after the spread.
 */
const quota: Refusal = {
  title: "common:billing.quotaExceeded",
  variant: "destructive",
  duration: 8_000,
  way: upgrade,
};
const seats: Refusal = { ...quota, title: "common:billing.seatQuotaExceeded" };
/**
 * Leads to the storage page, which doesn't count as buying and so stays the target even where
 * payments are off.
 */
const storage: Refusal = {
  ...quota,
  title: "common:billing.storageQuotaExceeded",
  description: "common:billing.storageQuotaExceededDesc",
  way: { label: "common:billing.goManageStorage", page: "storage" },
};
/**
 * Has no way, so its toast carries no button and billingWayOut gives undefined for its codes.
 */
const rate: Refusal = { title: "common:billing.rateLimited", variant: "default", duration: 5_000 };

/**
 * Several codes may share one entry. Partial makes a lookup possibly undefined, which is how
 * failures that aren't about billing are told apart.
 */
const REFUSALS: Partial<Record<string, Refusal>> = {
  ORGANIZATION_INSUFFICIENT_CREDITS: {
    ...credits,
    title: "common:billing.organizationInsufficientCreditsTitle",
    description: "common:billing.organizationInsufficientCreditsDesc",
    way: { label: "common:billing.goTeamRecharge", page: "wallet" },
  },
  INSUFFICIENT_CREDITS: credits,
  INSUFFICIENT_BALANCE: credits,
  QUOTA_EXCEEDED: quota,
  ENTITLEMENT_TABLE_LIMIT_EXCEEDED: quota,
  ENTITLEMENT_DOCUMENT_LIMIT_EXCEEDED: quota,
  ENTITLEMENT_GROUP_LIMIT_EXCEEDED: quota,
  CONVERSATION_QUOTA_EXCEEDED: quota,
  SEAT_QUOTA_EXCEEDED: seats,
  ENTITLEMENT_MEMBER_LIMIT_EXCEEDED: seats,
  STORAGE_QUOTA_EXCEEDED: storage,
  ENTITLEMENT_STORAGE_LIMIT_EXCEEDED: storage,
  BUDGET_EXCEEDED: {
    ...quota,
    title: "common:billing.budgetExceeded",
    description: "common:billing.budgetExceededDesc",
    way: recharge,
  },
  MEMBER_MONTHLY_LIMIT: {
    ...quota,
    title: "common:billing.memberMonthlyLimit",
    description: "common:billing.memberMonthlyLimitDesc",
    way: viewUsage,
  },
  MEMBER_DAILY_LIMIT: {
    ...quota,
    title: "common:billing.memberDailyLimit",
    description: "common:billing.memberDailyLimitDesc",
    way: viewUsage,
  },
  MEMBER_MODEL_RESTRICTED: {
    ...quota,
    title: "common:billing.memberModelRestricted",
    description: "common:billing.memberModelRestrictedDesc",
    way: viewUsage,
  },
  BILLING_BLOCKED: {
    title: "common:billing.billingBlocked",
    description: "common:billing.billingBlockedDesc",
    variant: "destructive",
    duration: 10_000,
    way: recharge,
  },
  RATE_LIMITED: rate,
  RATE_LIMIT_EXCEEDED: rate,
};

/**
 * Says that plan, credits or budget don't allow something, with the way to where it can be helped. False for any other
 * failure, of which nothing is said.
 */
export function showBillingErrorToast(
  failure: unknown,
  { description }: { description?: string } = {},
): boolean {
  const code = errorCodeOf(failure);
  const refusal = REFUSALS[code];
  if (!refusal) return false;
  const { title, variant, duration, way } = refusal;
  // The caller's description comes first, then the entry's own, then the failure's text. As ??
  // only passes over null and undefined, an empty description from the caller counts as given and
  // the toast shows its title alone.
  const words = description ?? (refusal.description ? i18n.t(refusal.description) : failureText(failure, ""));
  const heading = i18n.t(title);
  // The id is made from the code, so repeats of one refusal share it: "billing:QUOTA_EXCEEDED".
  // Words equal to the heading are left out rather than said twice.
  toast({
    id: `billing:${code}`,
    title: heading,
    ...(words && words !== heading && { description: words }),
    variant,
    duration,
    ...(way && { action: actionFor(way) }),
  });
  return true;
}

/** The button that helps, for whoever says a refusal in a dialog of their own. */
export function billingWayOut(failure: unknown): { label: string; onClick: () => void } | undefined {
  // Undefined both for a code that isn't in the table and for a refusal without a way, such as
  // RATE_LIMITED.
  const way = REFUSALS[errorCodeOf(failure)]?.way;
  return way && actionFor(way);
}

/** Where nothing can be bought, nobody is sent to buy. */
function actionFor({ label, page }: NonNullable<Refusal["way"]>) {
  const organizationId = accounts().organizationId();
  const isForSale = isServiceOn(organizationId, "payments");
  const leadsToBuying = page === "wallet" || page === "membership";
  // Label and page are swapped together, so the button's words match where it leads. For
  // QUOTA_EXCEEDED the page is "membership"; with payments off it becomes "usage". The choice is
  // made when the button is built, not when it is pressed.
  const way = leadsToBuying && !isForSale ? viewUsage : { label, page };
  return {
    label: i18n.t(way.label),
    onClick: () => useSettingsSpaceStore.getState().setRoute({ category: "organization", section: way.page }),
  };
}
