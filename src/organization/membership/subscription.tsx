/*
 * Draws the plan block of the account card: one card for a plan without payment, another for a
 * paid plan with its period, and under the latter a notice when a change is scheduled. Both cards
 * pass the right to manage and the way to open the plans on to one shared button. The cards keep
 * no copy of the membership; keeping the present plan calls the API, dispatches BILLING_REFRESH on
 * the window and leaves the new state to arrive as props.
 */
import { CalendarDays } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { MEMBERSHIP, type MembershipOverview, type MembershipRecord } from "#protocol/api/payment.ts";
import { apiService } from "#src/services/api.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { formatDay } from "#src/ui/times.ts";
import { BILLING_REFRESH } from "./refresh.ts";

interface PlanCardProps {
  membership: MembershipRecord;
  /** Shows the plans; missing where no other one can be chosen. */
  onOpenPlans: (() => void) | undefined;
  /**
   * False leaves the button in sight but disabled, with a title that says who may change the plan.
   * That differs from a missing onOpenPlans, which removes it.
   */
  canManageOrganization: boolean;
}

/** A plan for which nobody pays, and which never ends. */
export function FreePlanCard({ membership, ...plans }: PlanCardProps) {
  const { t } = useTranslation("settings");
  const name = membership.tier?.name ?? t("membership.tierNames.free");
  // Compared with the name so that the same word isn't shown twice: a tier called just like the
  // badge stands alone, any other name gets the badge beside it.
  const badge = t("membership.currentSubscription.freeBadge");
  return (
    <div className="flex items-center gap-4">
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2 text-lg font-semibold">
          {name}
          {name !== badge && <Badge>{badge}</Badge>}
        </div>
        <p className="text-sm text-muted">
          {t("membership.currentSubscription.longTerm")} ·{" "}
          {t("membership.currentSubscription.freeDescription")}
        </p>
      </div>
      <PlansButton {...plans} isUrgent label={t("membership.currentSubscription.upgrade", "立即升级")} />
    </div>
  );
}

interface CurrentSubscriptionCardProps extends PlanCardProps {
  organizationId: string;
  scheduledChange: MembershipOverview["scheduled_change"];
}

/** The plan that the organisation pays for, until when, and what comes after it. */
export function CurrentSubscriptionCard({
  organizationId,
  membership,
  scheduledChange,
  ...plans
}: CurrentSubscriptionCardProps) {
  const { t, i18n } = useTranslation("settings");
  // The defaults cover fields that a record may lack. A missing days_until_expiry counts as 0 and
  // so reads as the last day.
  const { tier, is_expired, start_date = "", end_date = "", days_until_expiry = 0 } = membership;
  const day = (time: string) => formatDay(time, i18n.language);
  // The third entry is false once the plan has expired, and the filter drops it before joining.
  // With 12 days left it names 12 days, with 0 it says that the plan ends today, and an expired
  // plan shows only its two dates.
  const facts = [
    `${t("membership.currentSubscription.periodStart")} ${day(start_date)}`,
    `${t(is_expired ? "membership.currentSubscription.expiredAt" : "membership.currentSubscription.periodEnd")} ${day(end_date)}`,
    !is_expired &&
      (days_until_expiry > 0
        ? t("membership.currentSubscription.remainingDays", { days: days_until_expiry })
        : t("membership.currentSubscription.remainingToday")),
  ];
  return (
    <div className="flex flex-col gap-3">
      <div className="flex items-center gap-4">
        <div className="min-w-0 flex-1">
          <div className="flex items-center gap-2 text-lg font-semibold">
            {tier?.name ?? t("membership.currentSubscription.currentPlan")}
            {is_expired ? (
              <Badge tone="danger">{t("membership.currentSubscription.expired", "已过期")}</Badge>
            ) : (
              <Badge tone="success">{t("membership.currentSubscription.currentPlan")}</Badge>
            )}
          </div>
          <p className="flex items-center gap-1.5 text-sm text-muted">
            <CalendarDays size={14} aria-hidden className="shrink-0" />
            {facts.filter(Boolean).join(" · ")}
          </p>
        </div>
        <PlansButton {...plans} isUrgent={is_expired} label={t("membership.currentSubscription.manage")} />
      </div>
      {scheduledChange && (
        <ScheduledChange
          organizationId={organizationId}
          change={scheduledChange}
          currentTierId={tier?.id}
          canManageOrganization={plans.canManageOrganization}
        />
      )}
    </div>
  );
}

interface PlansButtonProps extends Omit<PlanCardProps, "membership"> {
  /**
   * Changes the look only, to the primary variant. The free card always sets it, the paid card
   * once the plan has expired.
   */
  isUrgent: boolean;
  label: string;
}

function PlansButton({ onOpenPlans, canManageOrganization, isUrgent, label }: PlansButtonProps) {
  const { t } = useTranslation("settings");
  // With no plan to choose there is nothing a disabled button could explain, so none is drawn.
  if (!onOpenPlans) return null;
  return (
    <Button
      variant={isUrgent ? "primary" : "secondary"}
      disabled={!canManageOrganization}
      title={
        canManageOrganization ? undefined : t("membership.managersOnly", "只有所有者和管理员可以更改套餐")
      }
      onClick={onOpenPlans}
    >
      {label}
    </Button>
  );
}

interface ScheduledChangeProps {
  organizationId: string;
  change: NonNullable<MembershipOverview["scheduled_change"]>;
  /**
   * Undefined when the membership has no tier. The button to keep the plan is then left out, as
   * there would be no tier to ask for.
   */
  currentTierId: string | undefined;
  canManageOrganization: boolean;
}

function ScheduledChange({
  organizationId,
  change: { target_tier, effective_at },
  currentTierId,
  canManageOrganization,
}: ScheduledChangeProps) {
  const { t, i18n } = useTranslation("settings");
  const [isBusy, setIsBusy] = useState(false);
  // Keeps the plan by asking for a change to the tier that already holds. If A holds and B is
  // scheduled, both calls carry the id of A.
  const keepPlan = async () => {
    // The assertion rests on the button below, which is drawn only when currentTierId is set.
    // Another caller would have to check it first.
    const target_tier_id = currentTierId!;
    setIsBusy(true);
    try {
      // Has to come first: the quote_token that the second call sends along is in this answer.
      const { quote_token } = await apiService.call(MEMBERSHIP.DOWNGRADE_PREVIEW(organizationId), {
        body: { target_tier_id },
      });
      await apiService.call(MEMBERSHIP.DOWNGRADE(organizationId), { body: { target_tier_id, quote_token } });
      // Sent only when both calls succeeded. If either fails, the toast appears and the notice
      // stays as it was.
      window.dispatchEvent(new Event(BILLING_REFRESH));
    } catch (error) {
      toastFailure(error, t("billing.errors.saveFailed"));
    }
    setIsBusy(false);
  };
  // The price is turned into a number before it is compared: "99.00" gives the sentence about a
  // payment, "0.00" the one about falling back to a free plan.
  return (
    <StatusNotice
      tone="warning"
      role="status"
      title={t("membership.currentSubscription.scheduledChange", { tier: target_tier.name })}
      description={
        t("membership.currentSubscription.scheduledEffectiveAt", {
          date: formatDay(effective_at, i18n.language),
        }) +
        (Number(target_tier.price) > 0
          ? t("membership.currentSubscription.scheduledPaymentRequired")
          : t("membership.currentSubscription.scheduledFreeFallback"))
      }
      actions={
        canManageOrganization &&
        currentTierId && (
          <Button size="small" loading={isBusy} onClick={() => void keepPlan()}>
            {t("membership.currentSubscription.keep", "保留当前套餐")}
          </Button>
        )
      }
    />
  );
}
