/*
 * Shows the plans an organisation can choose from and carries a choice through to an order or a
 * booked change. A new plan is ordered straight away; any other action first fetches a quote, and
 * QuoteDialog sends the quote's token back once somebody agrees. An upgrade then ends in onOrder,
 * whereas a downgrade or switch ends in a refresh event, a toast and onChanged. Failures before
 * the quote are shown inside the plan dialog; those after agreeing appear as a toast and close the
 * quote.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import {
  type Allowances,
  MEMBERSHIP,
  type MembershipOverview,
  type OrderRecord,
  type PlanOffer,
  type PlanQuote,
} from "#protocol/api/payment.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { formatCredits, formatYuan } from "#src/services/figures.ts";
import { inSentences } from "#src/services/phrases.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { openOutside } from "#src/ui/linkContext.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { toast } from "#src/ui/toast.tsx";
import { ALLOWANCE_LABELS, ALLOWANCE_NAMES, formatAllowance } from "./amounts.ts";
import { BILLING_REFRESH } from "./refresh.ts";

interface PlanSelectionDialogProps extends Pick<MembershipOverview, "offers" | "payments" | "website"> {
  organizationId: string;
  /** Called when there is something to pay. */
  onOrder: (order: OrderRecord) => void;
  onClose: () => void;
}

/** All plans side by side, and what choosing each does. */
export function PlanSelectionDialog({
  organizationId,
  offers,
  payments,
  website,
  onOrder,
  onClose,
}: PlanSelectionDialogProps) {
  const { t } = useTranslation("settings");
  // Names the plan whose request is running, so that only its button shows the loading state.
  const [loadingPlanId, setLoadingPlanId] = useState<string>();
  const [problem, setProblem] = useState("");
  // Keeps the plan together with its quote, so that the two can't get mixed up when another plan
  // is chosen. QuoteDialog is open while this is set.
  const [quoted, setQuoted] = useState<{ plan: PlanOffer; quote: PlanQuote }>();
  // Without a way to pay, Plan hides the buttons for what costs money now. Downgrades and switches
  // stay available, as nothing is paid for them at this point.
  const mayBuy = payments.methods.length > 0;

  // Starts what a plan's button stands for. Errors end in the catch and become the notice above
  // the plans, so the promise doesn't reject and the caller may leave it unawaited.
  const select = async (plan: PlanOffer) => {
    setProblem("");
    setLoadingPlanId(plan.id);
    try {
      // There is no current plan to set off against a new one, so no quote is needed and the order
      // is created directly.
      if (plan.action === "new") {
        const body = { tier_id: plan.id };
        onOrder(await apiService.call(MEMBERSHIP.PAYMENT_ORDERS(organizationId), { body }));
      } else {
        // Anything but an upgrade, so a switch as well as a downgrade, is previewed by the
        // downgrade endpoint. QuoteDialog splits the two in the same way when it confirms; the
        // pair has to stay in step.
        const preview =
          plan.action === "upgrade" ? MEMBERSHIP.ORGANIZATION_UPGRADE_PREVIEW : MEMBERSHIP.DOWNGRADE_PREVIEW;
        const body = { target_tier_id: plan.id };
        setQuoted({ plan, quote: await apiService.call(preview(organizationId), { body }) });
      }
    } catch (error) {
      // The step that failed depends on the action: an order for a new plan, a preview for the
      // others.
      const whatFailed =
        plan.action === "new" ? t("membership.errors.purchaseFailed") : t("membership.errors.previewFailed");
      setProblem(failureText(error, whatFailed));
    }
    // Reached after a failure too, since the catch doesn't throw again; otherwise the button would
    // keep loading.
    setLoadingPlanId(undefined);
  };
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        {...(!website && { "aria-describedby": undefined })}
        className="max-w-[max(512px,min(860px,calc(100%-4rem)))]"
      >
        <DialogHeader>
          <DialogTitle>{t("membership.planDialog.title")}</DialogTitle>
          {website && (
            <DialogDescription>
              {t("membership.planDialog.descriptionPrefix")}
              <Button variant="link" className="h-auto px-0" onClick={() => openOutside(website)}>
                {t("membership.planDialog.websiteLabel")}
              </Button>
              {t("membership.planDialog.descriptionSuffix")}
            </DialogDescription>
          )}
        </DialogHeader>
        {problem && <StatusNotice tone="danger" description={problem} />}
        <DialogScrollBody className="overflow-x-auto">
          <ul
            className="grid gap-3 pb-1"
            style={{ gridTemplateColumns: `repeat(${Math.min(offers.length, 3)}, minmax(13rem, 1fr))` }}
          >
            {offers.map((plan) => (
              <Plan
                key={plan.id}
                plan={plan}
                mayBuy={mayBuy}
                loading={loadingPlanId === plan.id}
                onSelect={() => void select(plan)}
              />
            ))}
          </ul>
        </DialogScrollBody>
        {quoted && (
          <QuoteDialog
            organizationId={organizationId}
            {...quoted}
            onOrder={onOrder}
            onChanged={onClose}
            onClose={() => setQuoted(undefined)}
          />
        )}
      </DialogContent>
    </Dialog>
  );
}

interface PlanProps {
  plan: PlanOffer;
  mayBuy: boolean;
  loading: boolean;
  onSelect: () => void;
}

/**
 * One card: price, included credits, limits and the action. The current plan has a darker border
 * and no button, and its badge takes precedence over the recommendation.
 */
function Plan({ plan, mayBuy, loading, onSelect }: PlanProps) {
  const { t } = useTranslation("settings");
  const { name, monthly_price, current, recommended, action, button, entitlements } = plan;
  // These two lead to a payment, so their button needs mayBuy; the others only book a change for
  // the next period.
  const costsNow = action === "new" || action === "upgrade";
  return (
    <li
      className={cx(
        "flex flex-col gap-3 rounded-card border p-4",
        current ? "border-foreground" : "border-line",
      )}
    >
      <div>
        <div className="flex items-center gap-2 text-lg font-semibold">
          <span className="truncate">{name}</span>
          {current && <Badge>{t("membership.planDialog.current")}</Badge>}
          {recommended && !current && <Badge tone="accent">{t("membership.planDialog.recommended")}</Badge>}
        </div>
        <div className="tabular-nums">
          <span className="text-xl font-semibold">{formatYuan(monthly_price)}</span>{" "}
          <span className="text-sm text-muted">{t("membership.billingCycle.monthly")}</span>
        </div>
      </div>
      <dl className="flex flex-1 flex-col gap-1 text-sm">
        <Entitlement label={t("membership.entitlements.llmCredits")}>
          {formatCredits(entitlements.included_credits)}
        </Entitlement>
        {ALLOWANCE_NAMES.map((limit) => (
          <Entitlement key={limit} label={t(ALLOWANCE_LABELS[limit])}>
            {limitText(limit, entitlements[limit]) ?? t("membership.entitlements.unlimited")}
          </Entitlement>
        ))}
      </dl>
      {!current && (mayBuy || !costsNow) && (
        <PlanActionButton
          plan={name}
          action={action}
          isRecommended={recommended}
          label={button.label}
          disabled={button.disabled}
          loading={loading}
          onClick={onSelect}
        />
      )}
    </li>
  );
}

/**
 * Null means there is no limit, and undefined lets the card's ?? fall through to the word for
 * unlimited. Zero is a real limit and is formatted like any other number.
 */
const limitText = (name: keyof Allowances, limit: number | null) =>
  limit === null ? undefined : formatAllowance(name, limit);

const Entitlement = ({ label, children }: { label: string; children: string }) => (
  <div className="flex justify-between gap-2">
    <dt className="text-muted">{label}</dt>
    <dd className="tabular-nums">{children}</dd>
  </div>
);

interface PlanActionButtonProps {
  /**
   * The name of the plan, given to the button as its description: the same wording can stand on
   * several cards, and without the name a screen reader couldn't tell them apart.
   */
  plan: string;
  action: PlanOffer["action"];
  /** Whether the button stands out: one at most does. */
  isRecommended: boolean;
  /** The server's, for what has no words here. */
  label: string;
  disabled: boolean;
  loading: boolean;
  onClick: () => void;
}

/**
 * Looks up the wording by action and falls back to the server's label for an action without a
 * translation. While loading, the text changes as well as the state.
 */
function PlanActionButton({
  plan,
  action,
  isRecommended,
  label,
  disabled,
  loading,
  onClick,
}: PlanActionButtonProps) {
  const { t } = useTranslation("settings");
  // A recommended plan stands out only where it is bought or upgraded to; a recommended downgrade
  // keeps the plain look.
  const standsOut = isRecommended && (action === "new" || action === "upgrade");
  return (
    <Button
      variant={standsOut ? "primary" : "secondary"}
      aria-description={plan}
      disabled={disabled}
      loading={loading}
      onClick={onClick}
    >
      {loading
        ? t("membership.planDialog.loading")
        : t(`membership.planDialog.actions.${action}`, { defaultValue: label })}
    </Button>
  );
}

interface QuoteDialogProps {
  organizationId: string;
  plan: PlanOffer;
  quote: PlanQuote;
  onOrder: (order: OrderRecord) => void;
  /** Called when there is nothing to pay. */
  onChanged: () => void;
  onClose: () => void;
}

/** Says what another plan costs now, or from when on it holds, before anybody agrees. */
function QuoteDialog({ organizationId, plan, quote, onOrder, onChanged, onClose }: QuoteDialogProps) {
  const { t } = useTranslation("settings");
  const { name, action } = plan;
  const { amount, quote_token, impact } = quote;
  const isUpgrade = action === "upgrade";
  // Both endpoints take the same body. The token ties the agreement to the quote that was shown,
  // rather than to whatever the change would cost by now.
  const body = { target_tier_id: plan.id, quote_token };
  // Carries out what was agreed. It handles its own failures, so ConfirmDialog sees the promise
  // resolve either way.
  const agree = async () => {
    try {
      // An upgrade leaves here with an order and skips the refresh and the toast below, because it
      // takes effect only once paid. The await stands inside the try, so a failed request is
      // caught and not passed on.
      if (isUpgrade)
        return onOrder(await apiService.call(MEMBERSHIP.ORGANIZATION_UPGRADE(organizationId), { body }));
      await apiService.call(MEMBERSHIP.DOWNGRADE(organizationId), { body });
    } catch (error) {
      const whatFailed = isUpgrade
        ? t("membership.errors.purchaseFailed")
        : t("membership.change.failed", "预约降级失败");
      // The toast outlives this dialog, which closes right after. The plan dialog stays open
      // beneath it, so choosing the plan again fetches a new quote.
      toastFailure(error, whatFailed);
      // a quote that no longer holds never will
      return onClose();
    }
    // Only a booked downgrade or switch gets this far. No payment follows that could announce the
    // change, so it is announced here.
    window.dispatchEvent(new Event(BILLING_REFRESH));
    toast.success(
      action === "switch"
        ? t("membership.change.switched", "已预约下周期切换，当前周期继续使用原套餐。")
        : t("membership.change.downgraded", "已预约下周期降级，当前周期继续使用原套餐。"),
    );
    // Closes the plan dialog as a whole, and this one with it; onClose would put away just the
    // quote.
    return onChanged();
  };
  // What to know before agreeing. With 12 days remaining, an upgrade names the difference to pay
  // now for those 12 days and says it holds once paid; otherwise the text says that the present
  // plan runs on for 12 days, without a refund.
  const lines = isUpgrade
    ? [
        t("membership.change.difference", "现在支付本周期剩余 {{days}} 天的差价：{{amount}}。", {
          days: impact.remaining_days,
          amount: formatYuan(amount),
        }),
        t("membership.change.atOnce", "付款后立即生效。"),
      ]
    : [
        t("membership.change.nextPeriod", "当前周期继续使用原套餐，下周期生效。"),
        t("membership.change.noRefund", "当前周期不退款。"),
        t("membership.change.daysLeft", "剩余 {{days}} 天。", { days: impact.remaining_days }),
      ];
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      title={
        isUpgrade
          ? t("membership.change.upgradeTitle", "升级到「{{name}}」？", { name })
          : action === "switch"
            ? t("membership.change.switchTitle", "确认预约切换到{{name}}？", { name })
            : t("membership.change.downgradeTitle", "确认预约降级到{{name}}？", { name })
      }
      description={inSentences(...lines)}
      confirmText={
        isUpgrade ? t("membership.change.pay", "去付款") : t("membership.change.confirm", "确认预约")
      }
      onConfirm={agree}
    />
  );
}
