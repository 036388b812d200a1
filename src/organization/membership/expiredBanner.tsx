/*
 * Draws a thin strip above the content while the selected organisation's membership counts as
 * expired, and draws nothing otherwise. The grace flag picks its colour and wording, and the
 * number of payment methods picks where its link leads and what it is called. Dismissals are kept
 * in component state, so they last only as long as the component stays mounted.
 */
import { TriangleAlert, X } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { useOrganizationMembership } from "./overview.ts";
import { useBillingRefreshListener } from "./refresh.ts";

/** Says above everything that the organisation's plan has expired. That locks nothing. */
export function MembershipExpiredBanner() {
  const { t } = useTranslation("settings");
  // The hooks stand before the early return because React needs the same ones in the same order on
  // each render, even when nothing is drawn.
  useBillingRefreshListener();
  const organizationId = useOrganizationStore((state) => state.selectedOrganization?.id);
  // Holds ids rather than one flag, so dismissing the strip for one organisation leaves it in
  // place for another.
  const [dismissed, setDismissed] = useState<readonly string[]>([]);
  const { data } = useOrganizationMembership(organizationId);
  if (!data?.membership.is_expired || !organizationId || dismissed.includes(organizationId)) return null;
  const { in_grace_period, grace_days_remaining = 0 } = data.membership;
  // With no payment method there is nothing to renew with, so the link leads to the usage section
  // instead.
  const canRenew = data.payments.methods.length > 0;
  const section = canRenew ? "membership" : "usage";
  const tone = in_grace_period ? "text-warning" : "text-danger";
  return (
    <div
      role="status"
      className={cx(
        "flex shrink-0 items-center gap-2 px-3 py-1",
        in_grace_period ? "bg-warning-mark/12" : "bg-danger/8",
      )}
    >
      <TriangleAlert size={16} aria-hidden className={cx("shrink-0", tone)} />
      <span className="min-w-0 flex-1 truncate">
        {in_grace_period
          ? t("membership.expiredBanner.graceText", { count: grace_days_remaining })
          : t("membership.expiredBanner.text")}
      </span>
      <Button
        variant="link"
        size="small"
        onClick={() => useSettingsSpaceStore.getState().setRoute({ category: "organization", section })}
      >
        {canRenew ? t("membership.expiredBanner.renewCta") : t("common:billing.viewUsage")}
      </Button>
      <IconButton
        size="small"
        label={t("membership.expiredBanner.dismiss")}
        onClick={() => setDismissed([...dismissed, organizationId])}
      >
        <X size={14} />
      </IconButton>
    </div>
  );
}
