/*
 * Accompanies an order from waiting for payment to its outcome. The dialog keeps the current order
 * in its own state: while it is "paying", a tracker asks about it, and choosing another method,
 * cancelling, or finding a successor in the membership overview replaces it. Once the status is no
 * longer "paying", the ways to pay give way to the outcome. When the tracker or an action here
 * ends an order, a window event tells the rest of the app that billing data has changed.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { type OrderRecord, type OrderStatus, PAYMENT } from "#protocol/api/payment.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { formatYuan } from "#src/services/figures.ts";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { openOutside } from "#src/ui/linkContext.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { clockText } from "#src/ui/times.ts";
import { useMethodName, useOrderName } from "./names.ts";
import { usePaymentOrderTracker } from "./orderTracker.ts";
import { useBillingRights, useOrganizationMembership } from "./overview.ts";
import { PaymentQrCode, usePaymentQrImage } from "./paymentCode.tsx";
import { BILLING_REFRESH } from "./refresh.ts";

/** How often an order is asked about at most: more than it takes to end. */
const MOST_QUESTIONS = 600;

interface PaymentDialogProps {
  organizationId: string;
  order: OrderRecord;
  onClose: () => void;
}

/** Where every order is paid, whatever it is for, and whoever pays sees what has become of it. */
export function PaymentDialog({ organizationId, order: ordered, onClose }: PaymentDialogProps) {
  const { t } = useTranslation("settings");
  const orderName = useOrderName();
  // The prop gives only the first value. Later changes of it are ignored, so showing an unrelated
  // order takes a fresh mount.
  const [order, setOrder] = useState(ordered);
  // True while a change of method or a cancellation is under way. It locks the controls and also
  // pauses the tracker below.
  const [isBusy, setIsBusy] = useState(false);
  const successor = useOrganizationMembership(organizationId).data?.open_order;
  // Sets state while rendering, which React allows for a component's own state and answers by
  // rendering again at once. The condition has to turn false afterwards, or this would loop: the
  // successor is then the current order, and isSamePurchase refuses two orders with the same
  // number.
  if (order.payment_status === "cancelled" && successor && isSamePurchase(successor, order))
    // somebody has chosen another way to pay in another window
    setOrder(successor);
  const isOpenOrder = order.payment_status === "paying";
  // Without an order number there is nothing to track, so passing undefined is what pauses the
  // questions, both during a request and after the order has ended.
  const tracking = usePaymentOrderTracker({
    // another way to pay ends this order and begins the next
    orderNo: isOpenOrder && !isBusy ? order.order_no : undefined,
    expiredAt: order.expired_at,
    maxAttempts: MOST_QUESTIONS,
    queryOrder: async (order_no) => {
      const answer = await apiService.call(PAYMENT.QUERY, { query: { order_no } });
      // Stores only an answer that ends the order. One that still says "paying" leaves the state
      // alone, so the code on screen isn't replaced with every question. The tracker gets the
      // answer either way and judges the status itself.
      if (answer.payment_status !== "paying") setOrder(answer);
      return answer;
    },
    onTerminal: () => window.dispatchEvent(new Event(BILLING_REFRESH)),
  });
  // While the stored order is open, the tracker's status counts, which can move on before the
  // order here does. Afterwards the tracker has no order number, so the order's own status
  // decides.
  const status = isOpenOrder ? tracking.status : order.payment_status;

  // Awaits a request the caller has already started, be it a change of method or a cancellation.
  // The answer replaces the order and may carry a new number, which the tracker then follows. A
  // failure shows a toast and keeps the order as it was; as the catch ends it there, isBusy is
  // reset in both cases.
  const change = async (work: Promise<OrderRecord>) => {
    setIsBusy(true);
    try {
      const next = await work;
      setOrder(next);
      // The tracker is paused during this request and doesn't resume for an order that has ended,
      // so its onTerminal can't report this ending. Paying from the wallet and cancelling can both
      // end up here.
      if (next.payment_status !== "paying") window.dispatchEvent(new Event(BILLING_REFRESH));
    } catch (error) {
      toastFailure(error, t("membership.orderTracking.queryFailed"));
    }
    setIsBusy(false);
  };
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-[420px]">
        <DialogHeader>
          <DialogTitle>{t("membership.payment.title", "支付订单")}</DialogTitle>
          <DialogDescription>{orderName(order)}</DialogDescription>
        </DialogHeader>
        <p className="text-center text-2xl font-semibold tabular-nums">{formatYuan(order.amount)}</p>
        {status === "paying" ? (
          <WaysToPay
            organizationId={organizationId}
            order={order}
            isBusy={isBusy}
            onChoose={(payment_method) =>
              void change(
                apiService.call(PAYMENT.CHANGE_METHOD(order.order_id), { body: { payment_method } }),
              )
            }
          />
        ) : (
          <Outcome order={order} status={status} />
        )}
        {status === "paying" && tracking.stoppedBy && (
          <StatusNotice
            tone="danger"
            description={
              tracking.stoppedBy === "timeout"
                ? t("membership.payment.timeout", "还没有收到付款结果。")
                : failureText(tracking.error, t("membership.orderTracking.queryFailed"))
            }
            actions={
              <Button size="small" onClick={tracking.restartPolling}>
                {t("membership.payment.checkAgain", "再查一次")}
              </Button>
            }
          />
        )}
        <DialogFooter>
          {status === "paying" ? (
            <>
              {tracking.secondsLeft !== null && (
                <span className="mr-auto text-sm text-muted tabular-nums">
                  {t("membership.payment.countdown", "剩余 {{time}}", {
                    time: clockText(tracking.secondsLeft),
                  })}
                </span>
              )}
              <Button
                loading={isBusy}
                onClick={() =>
                  void change(apiService.call(PAYMENT.CANCEL, { body: { order_no: order.order_no } }))
                }
              >
                {t("membership.payment.cancel", "取消订单")}
              </Button>
            </>
          ) : (
            <Button ref={takeFocus} variant="primary" onClick={onClose}>
              {t("membership.payment.done", "完成")}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/**
 * Tells whether one order replaces the other: a different number, not older, and the same type,
 * title and amount. The payment method isn't compared, since that is what differs. An order for
 * 199 doesn't succeed a cancelled one for 99, even with the same title. Equal creation times are
 * accepted.
 */
const isSamePurchase = (one: OrderRecord, other: OrderRecord): boolean =>
  one.order_no !== other.order_no &&
  one.created_at >= other.created_at &&
  one.order_type === other.order_type &&
  one.title === other.title &&
  one.amount === other.amount;

/** Gives the keyboard to a button: what had it has gone with the ways to pay. */
const takeFocus = (button: HTMLButtonElement | null) => button?.focus();

interface WaysToPayProps {
  organizationId: string;
  order: OrderRecord;
  isBusy: boolean;
  onChoose: (method: string) => void;
}

/**
 * Offers the methods the order allows, the code to scan and, where it applies, the cash wallet.
 * Choosing any of them goes through onChoose, so the dialog alone replaces the order.
 */
function WaysToPay({ organizationId, order, isBusy, onChoose }: WaysToPayProps) {
  const { t } = useTranslation("settings");
  const methodName = useMethodName();
  const { isOwner } = useBillingRights();
  const { data } = useOrganizationMembership(organizationId);
  const { pay_url: payUrl, qr_image } = order.payment_data;
  // The provided code is preferred; the payment link is turned into a picture only where there is
  // none.
  const image = usePaymentQrImage(qr_image ?? payUrl);
  // The wallet is taken out of the methods because choosing it pays. As a segment of the control,
  // it would spend money on what looks like a mere change of view.
  const { organization_wallet: fromWallet, ...others } = order.allowed_actions;
  // The keys name the methods and the values say whether each is allowed: with one true and one
  // false, a single method is left and the control isn't shown.
  const methods = Object.keys(others).filter((method) => others[method]);
  // Counts as "0" until the overview has loaded or when there is no wallet, which hides the wallet
  // button for any order above zero. The balance has to cover the whole amount: "50.00" isn't
  // enough for "99.00", while "99.00" is.
  const cash = data?.wallet?.available_cny ?? "0";
  return (
    <div className="flex flex-col items-center gap-3">
      {methods.length > 1 && (
        <SegmentedControl
          aria-label={t("billing.tx.detail.payMethod")}
          value={order.payment_method}
          disabled={isBusy}
          onValueChange={onChoose}
          options={methods.map((value) => ({ value, label: methodName(value) }))}
        />
      )}
      <PaymentQrCode
        src={image}
        alt={t("membership.payment.code", "付款二维码")}
        scanLabel={t("membership.payment.scan", "用手机上的「{{method}}」扫码付款", {
          method: methodName(order.payment_method),
        })}
        payUrl={payUrl}
        onOpenBrowser={() => openOutside(payUrl!)}
        openBrowserLabel={t("membership.payment.openBrowser", "在浏览器中付款")}
      />
      {/* paid as soon as it is pressed */}
      {fromWallet && isOwner && Number(cash) >= Number(order.amount) && (
        <Button loading={isBusy} onClick={() => onChoose("organization_wallet")}>
          {t("membership.payment.fromWallet", "用现金钱包付款（余额 {{balance}}）", {
            balance: formatYuan(cash),
          })}
        </Button>
      )}
    </div>
  );
}

/**
 * Turns the final status into a notice. "completed" and "paid" share a title but not a meaning:
 * only the first says that what was bought is in effect.
 */
function Outcome({ order, status }: { order: OrderRecord; status: OrderStatus }) {
  const { t } = useTranslation("settings");
  switch (status) {
    case "completed":
      return (
        <StatusNotice
          tone="success"
          title={t("billing.tx.status.paid")}
          description={t("membership.payment.granted", "购买的内容已生效。")}
        />
      );
    // The money has arrived, but the order could no longer be fulfilled and the sum went to the
    // cash wallet, hence a warning instead of a success.
    case "paid":
      return (
        <StatusNotice
          tone="warning"
          title={t("billing.tx.status.paid")}
          description={t("membership.payment.toWallet", "付款时订单已无法开通，款项已存入现金钱包。")}
        />
      );
    case "failed":
      return (
        <StatusNotice
          tone="danger"
          title={t("billing.tx.status.paymentFailed")}
          description={order.failure_reason}
        />
      );
    case "expired":
      return (
        <StatusNotice
          title={t("wallet.orderStatus.expired")}
          description={t("membership.payment.late", "如果刚刚付了款，款项会存入现金钱包。")}
        />
      );
    // Covers "cancelled" and whatever status has no case of its own. "paying" doesn't get here,
    // because the dialog shows the ways to pay for it.
    default:
      return <StatusNotice title={t("wallet.orderStatus.cancelled")} />;
  }
}
