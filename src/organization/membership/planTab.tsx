/*
 * Puts together the plan page of one organisation from an overview that the caller hands in:
 * notices, the account card, extensions and monthly bills. PlanTab holds which purchase is open;
 * buttons in the cards set it, the matching dialog hands back an order, and that order goes up
 * through onOrder to be paid. Renewal switches don't touch the overview: they call the API and
 * dispatch BILLING_REFRESH on the window, and their new position comes in through props. Rights
 * and payment methods decide which buttons appear, so what is held stays visible where nothing can
 * be bought.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { BILLING_ORGANIZATION } from "#protocol/api/billing.ts";
import {
  type HeldExtension,
  MEMBERSHIP,
  type MembershipOverview,
  type OrderRecord,
} from "#protocol/api/payment.ts";
import { apiService } from "#src/services/api.ts";
import { formatCredits, formatYuan } from "#src/services/figures.ts";
import { labelled } from "#src/services/phrases.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { ListCard, SettingsRow, TitledCard } from "#src/ui/page.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from "#src/ui/table.tsx";
import { formatDay } from "#src/ui/times.ts";
import { CreditsSummaryCard, Tile } from "./creditsSummary.tsx";
import { useOrderName } from "./names.ts";
import { billingQueryKeys, useBillingRights } from "./overview.ts";
import {
  CashRechargeDialog,
  CreditPackagesDialog,
  ExtensionsDialog,
  useCreditPackages,
  useExtensions,
  useExtensionText,
} from "./packageDialog.tsx";
import { PlanSelectionDialog } from "./planDialog.tsx";
import { BILLING_REFRESH } from "./refresh.ts";
import { CurrentSubscriptionCard, FreePlanCard } from "./subscription.tsx";

interface PlanTabProps {
  organizationId: string;
  overview: MembershipOverview;
  /** Called when there is something to pay. */
  onOrder: (order: OrderRecord) => void;
}

/**
 * Each value opens one dialog in PlanTab, and undefined means that none is open. As there is a
 * single value, two dialogs can't be open at once; a new kind of purchase needs its own line among
 * the dialogs there.
 */
type Purchase = "plan" | "credits" | "extension" | "cash";

/** What the organisation has, until when, and what it can buy. */
export function PlanTab({ organizationId, overview, onOrder }: PlanTabProps) {
  // Months is mounted only with this right, so without it the request for invoices isn't sent at
  // all, rather than sent and hidden.
  const { mayBuy } = useBillingRights();
  const [purchase, setPurchase] = useState<Purchase>();
  // Shared by the four dialogs. For the plan dialog it is spread after the overview, so these
  // props win if a name is ever in both.
  const dialog = {
    organizationId,
    onClose: () => setPurchase(undefined),
    // An order ends the purchase: the dialog closes together with handing the order up, so it
    // doesn't stay open beneath what the caller shows for paying.
    onOrder(order: OrderRecord) {
      setPurchase(undefined);
      onOrder(order);
    },
  };
  return (
    <>
      <Notices overview={overview} onOrder={onOrder} />
      <AccountOverviewCard organizationId={organizationId} overview={overview} onBuy={setPurchase} />
      <Extensions
        organizationId={organizationId}
        overview={overview}
        onBuy={() => setPurchase("extension")}
      />
      {mayBuy && <Months organizationId={organizationId} />}
      {purchase === "plan" && <PlanSelectionDialog {...overview} {...dialog} />}
      {purchase === "credits" && <CreditPackagesDialog {...dialog} />}
      {purchase === "extension" && <ExtensionsDialog {...dialog} />}
      {purchase === "cash" && <CashRechargeDialog {...dialog} />}
    </>
  );
}

function Notices({ overview, onOrder }: Pick<PlanTabProps, "overview" | "onOrder">) {
  const { t, i18n } = useTranslation("settings");
  const orderName = useOrderName();
  const { payments, membership, open_order } = overview;
  // Undefined for an expired plan, so that the notice doesn't promise rights until a day that has
  // passed. A running plan with an end_date gets the wording with that date; an expired one, or
  // one without an end_date, gets the wording without.
  const ends = membership.is_expired ? undefined : membership.end_date;
  // The two notices exclude each other. With no payment methods an open order isn't mentioned,
  // since its button would lead to a payment that can't be made here.
  return (
    <>
      {payments.methods.length === 0 && (
        <StatusNotice
          description={
            ends
              ? t("membership.paymentsOffUntil", "此处未开通支付。已有的权益保留到 {{date}}。", {
                  date: formatDay(ends, i18n.language),
                })
              : t("membership.paymentsOff", "此处未开通支付。已有的权益仍归你所有。")
          }
        />
      )}
      {open_order && payments.methods.length > 0 && (
        <StatusNotice
          tone="warning"
          role="status"
          title={t("membership.openOrder", "有一笔待支付的订单")}
          description={`${orderName(open_order)} · ${formatYuan(open_order.amount)}`}
          actions={
            <Button size="small" onClick={() => onOrder(open_order)}>
              {t("membership.payNow", "继续付款")}
            </Button>
          }
        />
      )}
    </>
  );
}

/**
 * onBuy takes the kind of purchase because this card starts three of them: plan, credits and cash.
 * Extensions has its own button and needs no argument.
 */
interface AccountOverviewCardProps {
  organizationId: string;
  overview: MembershipOverview;
  onBuy: (purchase: Purchase) => void;
}

/**
 * The renewal row at the foot is about the tier that will be renewed, not always the one that
 * holds now. If the plan is A and a change to B is scheduled, B is looked up among the offers and
 * its monthly_price is shown. If B costs 0, or isn't offered, the row is left out. It is also left
 * out after expiry and for members who aren't the owner.
 */
function AccountOverviewCard({ organizationId, overview, onBuy }: AccountOverviewCardProps) {
  const { t } = useTranslation("settings");
  const { mayBuy, isOwner } = useBillingRights();
  // Only whether this list is empty matters here: it decides on the button for credits, and on the
  // wallet's hint about topping up.
  const packages = useCreditPackages(organizationId);
  const { membership, offers, credits, wallet, scheduled_change, has_credits } = overview;
  // Without a payment method the buttons for credits and recharging go, while the balances stay.
  const sells = overview.payments.methods.length > 0;
  // Either sign is enough: a record without a membership_id counts as free whatever its
  // lifecycle_state says, so the card with period dates isn't drawn for it.
  const isFree = membership.lifecycle_state === "free" || !membership.membership_id;
  // what costs nothing, or isn't sold any more, isn't renewed either
  const renewed = offers.find(({ id }) => id === (scheduled_change?.target_tier ?? membership.tier)?.id);
  // Common to both plan cards. If no offer has an enabled button, or there are no offers,
  // onOpenPlans is undefined and the cards drop their button. A missing right to buy only disables
  // it.
  const plans = {
    membership,
    canManageOrganization: mayBuy,
    onOpenPlans: offers.some(({ button }) => !button.disabled) ? () => onBuy("plan") : undefined,
  };
  // The plan block is left out only for a free organisation with no offers. Below it, one of
  // credits and wallet is enough for the summary; when both are missing, has_credits still tells
  // which of two sentences to show.
  return (
    <TitledCard title={t("membership.accountOverview.title", "账户与用量")}>
      <div className="divide-y divide-line [&>*]:px-4 [&>*]:py-4">
        {(offers.length > 0 || !isFree) && (
          <div>
            {isFree ? (
              <FreePlanCard {...plans} />
            ) : (
              <CurrentSubscriptionCard
                {...plans}
                organizationId={organizationId}
                scheduledChange={scheduled_change}
              />
            )}
          </div>
        )}
        {credits || wallet ? (
          <CreditsSummaryCard
            credits={credits}
            wallet={wallet}
            action={
              sells &&
              packages.length > 0 && (
                <Button size="small" onClick={() => onBuy("credits")}>
                  {t("membership.buy.credits")}
                </Button>
              )
            }
          />
        ) : (
          <p className="text-muted">
            {has_credits
              ? t("membership.hasCredits", "组织还有可用的 credits。")
              : t("common:billing.organizationInsufficientCreditsTitle")}
          </p>
        )}
        {wallet && (
          <CashWallet
            balance={wallet.available_cny}
            isOwner={isOwner}
            onRecharge={sells ? () => onBuy("cash") : undefined}
            canTopUp={packages.length > 0}
          />
        )}
      </div>
      {isOwner && !membership.is_expired && renewed && Number(renewed.monthly_price) > 0 && (
        <div className="border-t border-line">
          <AutoRenew
            organizationId={organizationId}
            isOn={overview.auto_renew}
            price={renewed.monthly_price}
          />
        </div>
      )}
    </TitledCard>
  );
}

interface CashWalletProps {
  balance: string;
  isOwner: boolean;
  /**
   * Undefined where no payment method exists; the recharge button is then left out, not disabled.
   */
  onRecharge: (() => void) | undefined;
  /** Whether credits can be bought from the wallet by themselves. */
  canTopUp: boolean;
}

/**
 * The hint and the recharge button have separate conditions, though both are for the owner. With
 * packages on offer but no payment method, the owner sees the hint without the button.
 */
function CashWallet({ balance, isOwner, onRecharge, canTopUp }: CashWalletProps) {
  const { t } = useTranslation("settings");
  // Selects the setter alone, so that a change of route elsewhere in that store doesn't draw the
  // wallet again.
  const setRoute = useSettingsSpaceStore((state) => state.setRoute);
  return (
    <div className="flex flex-wrap items-end justify-between gap-3">
      <Tile
        label={t("billing.cashWallet.title")}
        value={formatYuan(balance)}
        hint={
          isOwner &&
          canTopUp && (
            <>
              {t("billing.cashWallet.autoTopupGuidePrefix")}
              <Button
                variant="link"
                className="h-auto px-0 text-sm"
                onClick={() => setRoute({ category: "organization", section: "services" })}
              >
                {t("billing.cashWallet.autoTopupGuideLink")}
              </Button>
              {t("billing.cashWallet.autoTopupGuideSuffix")}
            </>
          )
        }
      />
      {isOwner && onRecharge && (
        <Button onClick={onRecharge}>{t("billing.cashWallet.rechargeButton")}</Button>
      )}
    </div>
  );
}

interface AutoRenewProps {
  organizationId: string;
  isOn: boolean;
  /** The price of today, which may be another than that of the running period. */
  price: string;
}

/**
 * Price and switch can be about different tiers when a change is scheduled: the price is that of
 * the coming tier, while the switch sets auto_renew for the organisation's membership as a whole.
 */
function AutoRenew({ organizationId, isOn, price }: AutoRenewProps) {
  const { t } = useTranslation("settings");
  const title = t("membership.autoRenew", "自动续费");
  return (
    <SettingsRow
      title={title}
      hint={`${formatYuan(price)} · ${t("membership.autoRenewHint", "到期时从现金钱包付款，余额不足时套餐到期。")}`}
    >
      <ChangingSwitch
        label={title}
        isOn={isOn}
        change={(auto_renew) =>
          apiService.call(MEMBERSHIP.UPDATE(organizationId), { method: "PATCH", body: { auto_renew } })
        }
      />
    </SettingsRow>
  );
}

/** A switch that shows what holds: it moves when the server has agreed. */
function ChangingSwitch(props: {
  /**
   * Becomes the aria-label, as the switch draws no text of its own. Where several switches are
   * listed, it has to name the thing it belongs to, as Extension does.
   */
  label: string;
  isOn: boolean;
  /**
   * Has to reject when the change fails. Any promise that resolves counts as agreed and sets off a
   * refresh, whatever its value.
   */
  change: (isOn: boolean) => Promise<unknown>;
}) {
  const { t } = useTranslation("settings");
  // Locks the switch while a request runs, so that a second click can't send the opposite change
  // before the first is answered.
  const [isBusy, setIsBusy] = useState(false);
  const save = async (next: boolean) => {
    setIsBusy(true);
    try {
      await props.change(next);
      // Comes after the await, because a refresh asked for earlier could read the state from
      // before the change. The listener waits 200 ms more and then invalidates the queries.
      window.dispatchEvent(new Event(BILLING_REFRESH));
    } catch (error) {
      // No event is sent on failure. As isOn hasn't changed, the switch stays where it was and
      // nothing has to be rolled back.
      toastFailure(error, t("billing.errors.saveFailed"));
    }
    // Reached after success and failure alike, since the catch doesn't throw again; without it the
    // switch would stay disabled.
    setIsBusy(false);
  };
  return (
    <Switch
      aria-label={props.label}
      checked={props.isOn}
      disabled={isBusy}
      onCheckedChange={(next) => void save(next)}
    />
  );
}

interface ExtensionsProps {
  organizationId: string;
  overview: MembershipOverview;
  onBuy: () => void;
}

function Extensions({ organizationId, overview, onBuy }: ExtensionsProps) {
  const { t } = useTranslation("settings");
  const { mayBuy } = useBillingRights();
  const offered = useExtensions(organizationId);
  // All three must hold: the right to buy, something on offer, and a way to pay.
  const sells = mayBuy && offered.length > 0 && overview.payments.methods.length > 0;
  const held = overview.extensions;
  // Stands below the hooks, which React needs in the same order on each render. With 0 held and
  // nothing for sale the card vanishes; with 2 held and nothing for sale it lists them without a
  // button; with 0 held but something for sale it shows the hint and the button.
  if (held.length === 0 && !sells) return null;
  return (
    <ListCard
      title={t("membership.extensions.title", "扩容包")}
      action={
        sells && (
          <Button size="small" onClick={onBuy}>
            {t("membership.buy.extension")}
          </Button>
        )
      }
    >
      {held.length === 0 && (
        <li className="px-4 py-3 text-muted">
          {t("membership.extensions.none", "套餐额度不够时，可以在这里另外购买。")}
        </li>
      )}
      {held.map((extension) => (
        <Extension key={extension.id} organizationId={organizationId} extension={extension} />
      ))}
    </ListCard>
  );
}

/**
 * Changing the renewal is for the owner alone, a narrower condition than mayBuy for buying. Others
 * still see what the extension adds and when it ends.
 */
function Extension({ organizationId, extension }: { organizationId: string; extension: HeldExtension }) {
  const { t, i18n } = useTranslation("settings");
  const { isOwner } = useBillingRights();
  const describe = useExtensionText();
  const { id, name, adds, end_date, auto_renew } = extension;
  const until = `${t("membership.currentSubscription.periodEnd")} ${formatDay(end_date, i18n.language)}`;
  return (
    <li>
      <SettingsRow title={name} hint={`${describe(adds)} · ${until}`}>
        {isOwner && (
          <span className="flex items-center gap-2 text-sm text-muted">
            {t("membership.autoRenew")}
            <ChangingSwitch
              label={labelled(name, t("membership.autoRenew"))}
              isOn={auto_renew}
              change={(renews) => {
                // Unlike the plan's renewal, which is one PATCH with a flag, the two directions
                // here are two endpoints: on posts to STORAGE_ENABLE_AUTO_RENEW, off to
                // STORAGE_CANCEL. Both take the organisation and the id of this extension.
                const path = renews
                  ? BILLING_ORGANIZATION.STORAGE_ENABLE_AUTO_RENEW
                  : BILLING_ORGANIZATION.STORAGE_CANCEL;
                return apiService.call(path(organizationId, id), { method: "POST" });
              }}
            />
          </span>
        )}
      </SettingsRow>
    </li>
  );
}

/** What was paid and used, this month first. */
function Months({ organizationId }: { organizationId: string }) {
  const { t, i18n } = useTranslation("settings");
  // The key holds the organisation, so bills of one are never taken from the cache for another.
  // The empty default covers loading and failure.
  const { data = [] } = useQuery({
    queryKey: billingQueryKeys.of(organizationId, "months"),
    queryFn: () => apiService.call(BILLING_ORGANIZATION.INVOICES(organizationId), { query: { limit: 6 } }),
  });
  // No bills, still loading and a failed request look the same: no card, and no error.
  if (data.length === 0) return null;
  // Each id has to be a year and month, as it is made into a date below: "2030-04" becomes
  // 2030-04-15T12:00. Without an offset that is read as local time, and the middle of the month
  // keeps the label in April. A plain "2030-04-01" would be read as UTC and show March west of
  // Greenwich.
  return (
    <TitledCard title={t("membership.months.title", "每月账单")}>
      <div className="px-2 py-1">
        <Table>
          <TableHead>
            <TableRow>
              <TableHeader>{t("membership.months.month", "月份")}</TableHeader>
              <TableHeader numeric>{t("membership.months.paid", "已支付")}</TableHeader>
              <TableHeader numeric>{t("membership.months.refunded", "已退款")}</TableHeader>
              <TableHeader numeric>{t("membership.months.credits", "已用 credits")}</TableHeader>
            </TableRow>
          </TableHead>
          <TableBody>
            {data.map(({ id, paid, refunded, credits_used }) => (
              <TableRow key={id}>
                <TableCell>
                  {new Date(`${id}-15T12:00`).toLocaleDateString(i18n.language, {
                    year: "numeric",
                    month: "long",
                  })}
                </TableCell>
                <TableCell numeric>{formatYuan(paid)}</TableCell>
                <TableCell numeric>{formatYuan(refunded)}</TableCell>
                <TableCell numeric>{formatCredits(credits_used)}</TableCell>
              </TableRow>
            ))}
          </TableBody>
        </Table>
      </div>
    </TitledCard>
  );
}
