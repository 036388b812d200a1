/*
 * Shows two paged lists, one of orders and refunds and one of movements in the cash wallet. Both
 * run through one generic list, which owns paging, loading and the open row; each caller supplies
 * the query key, the request and the way a row is drawn. The rows turn a server record into
 * labels, amounts and details for the shared money row. An order still open can be passed up to be
 * paid, and refunds lead to a dialog with a contact code.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { ReceiptText } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  type BillingOrderEntry,
  type CashMove,
  type CashWalletTransaction,
  type EntryStatus,
  ORDER_STATUSES,
  type OrderRecord,
  type OrderStatus,
  PAYMENT,
  WALLET,
} from "#protocol/api/payment.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { formatCredits, formatYuan } from "#src/services/figures.ts";
import { Button } from "#src/ui/button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { openOutside } from "#src/ui/linkContext.ts";
import { LoadFailure } from "#src/ui/notices.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { Select } from "#src/ui/select.tsx";
import { PanelLoadingState } from "#src/ui/skeleton.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { Pager, type PageSize } from "../usage/pager.tsx";
import { type Detail, MoneyRow } from "./moneyRow.tsx";
import { ORDER_TYPE_LABELS, useMethodName } from "./names.ts";
import { billingQueryKeys } from "./overview.ts";
import { PaymentQrCode, usePaymentQrImage } from "./paymentCode.tsx";

interface OrganizationBillingPanelProps {
  /**
   * Goes into the query keys as well as the request paths, so lists of different organisations
   * don't share cached rows.
   */
  organizationId: string;
  /** Where people reach whoever runs the installation. */
  contact: string | undefined;
  /** Goes on with an order that is still open. */
  onPay: (order: OrderRecord) => void;
}

/** What was ordered and given back, and how the cash wallet changed. */
export function OrganizationBillingPanel({ organizationId, contact, onPay }: OrganizationBillingPanelProps) {
  const { t } = useTranslation("settings");
  // The dialog also needs a contact, so it disappears if the contact does, whatever this says.
  const [isAskingRefund, setIsAskingRefund] = useState(false);
  // The empty string stands for all orders. The status is part of the query key, so each choice is
  // loaded and cached by itself.
  const [status, setStatus] = useState<OrderStatus | "">("");
  return (
    <>
      <MoneyList
        title={t("wallet.ordersTab")}
        action={
          <span className="flex items-center gap-1">
            <Select
              quiet
              size="small"
              aria-label={t("membership.orderStatus", "订单状态")}
              value={status}
              onValueChange={setStatus}
              options={[
                { value: "", label: t("wallet.tabs.all") },
                ...ORDER_STATUSES.map((value) => ({ value, label: t(`wallet.orderStatus.${value}`) })),
              ]}
            />
            {contact && (
              <Button size="small" onClick={() => setIsAskingRefund(true)}>
                {t("billing.refund.dialogTitle")}
              </Button>
            )}
          </span>
        }
        queryKey={billingQueryKeys.of(organizationId, "orders", status)}
        load={async (page) => {
          const path = PAYMENT.ORGANIZATION_TRANSACTIONS(organizationId);
          // The status is left out of the query when it is empty, rather than sent as an empty
          // filter.
          const { entries, total } = await apiService.call(path, {
            query: { ...page, ...(status && { status }) },
          });
          return { rows: entries, total };
        }}
        emptyText={status ? t("wallet.transactions.emptyFiltered") : t("wallet.noOrders")}
        // an order and a refund may bear the same number
        keyOf={({ kind, id }) => `${kind} ${id}`}
        draw={(entry, isOpen, onToggle) => (
          <Entry entry={entry} isOpen={isOpen} onToggle={onToggle} onPay={onPay} />
        )}
      />
      <MoneyList
        title={t("membership.cashMovements", "现金钱包流水")}
        queryKey={billingQueryKeys.of(organizationId, "cash")}
        load={async (page) => {
          const path = WALLET.ORGANIZATION_CASH_TRANSACTIONS(organizationId);
          const { transactions, total } = await apiService.call(path, { query: page });
          // Renamed to the shape that the generic list expects from both requests.
          return { rows: transactions, total };
        }}
        emptyText={t("wallet.transactions.empty")}
        keyOf={({ id }) => id}
        draw={(movement, isOpen, onToggle) => (
          <CashMovement movement={movement} isOpen={isOpen} onToggle={onToggle} />
        )}
      />
      {isAskingRefund && contact && (
        <RefundContactDialog contact={contact} onOpenChange={setIsAskingRefund} />
      )}
    </>
  );
}

interface MoneyListProps<Row> {
  title: string;
  action?: ReactNode;
  /**
   * Must hold everything that changes what is loaded, except the page, which the list adds itself.
   * Its joined text also tells the list when its content has become another one.
   */
  queryKey: unknown[];
  /**
   * Total counts the rows on all pages, not just those returned; the pager and the empty state
   * depend on it.
   */
  load: (page: { limit: number; offset: number }) => Promise<{ rows: Row[]; total: number }>;
  emptyText: string;
  /**
   * Must be unique within the list, as it serves as React key and also marks the open row.
   */
  keyOf: (row: Row) => string;
  /**
   * Gets the toggle ready made: it closes the row if it is open, and otherwise opens it in place
   * of the one before.
   */
  draw: (row: Row, isOpen: boolean, onToggle: () => void) => ReactNode;
}

/** A list of payments. One of its rows shows its details at a time. */
function MoneyList<Row>({ title, action, queryKey, load, emptyText, keyOf, draw }: MoneyListProps<Row>) {
  const { t } = useTranslation("settings");
  // Text can be compared by value, whereas a key array built anew on a render would never equal
  // the one before.
  const list = queryKey.join();
  // Remembers for which list the page was picked. On page 3 of "paying", a switch to all orders
  // gives page 0 with the same size; going back without paging in between gives page 3 again.
  const [chosen, setChosen] = useState<{ page: number; size: PageSize; list: string }>({
    page: 0,
    size: 20,
    list,
  });
  // another choice of orders begins on its first page
  const place = { size: chosen.size, page: chosen.list === list ? chosen.page : 0 };
  // One key instead of a flag per row is what keeps at most one row open. A key that isn't on the
  // current page simply opens nothing.
  const [openKey, setOpenKey] = useState<string>();
  // The previous rows stay in place while another page or status loads, so the skeleton shows only
  // when there has been nothing to show yet.
  const { data, error, refetch } = useQuery({
    queryKey: [...queryKey, place],
    // Pages count from zero: page 2 at 20 rows each skips the first 40.
    queryFn: () => load({ limit: place.size, offset: place.page * place.size }),
    placeholderData: keepPreviousData,
  });
  // A failure replaces the list only when there are no rows at hand; if a reload of rows already
  // shown fails, they stay.
  if (!data)
    return error ? (
      <LoadFailure description={failureText(error, t("billing.errors.loadFailed"))} onRetry={refetch} />
    ) : (
      <PanelLoadingState rows={4} showHeader={false} />
    );
  // The pager appears only when the total exceeds one page: at 20 rows each, 20 entries have none
  // and 21 do.
  return (
    <div className="flex flex-col gap-2">
      <ListCard title={title} action={action}>
        {data.total === 0 && (
          <li>
            <EmptyState
              className="py-6"
              icon={<ReceiptText size={28} strokeWidth={1.5} aria-hidden />}
              title={emptyText}
            />
          </li>
        )}
        {data.rows.map((row) => {
          const key = keyOf(row);
          const isOpen = key === openKey;
          // Pressing the open row sets the key to undefined, which closes it without opening
          // another.
          return <li key={key}>{draw(row, isOpen, () => setOpenKey(isOpen ? undefined : key))}</li>;
        })}
      </ListCard>
      {data.total > place.size && (
        <Pager
          total={data.total}
          page={place.page}
          size={place.size}
          onChange={(next) => setChosen({ ...next, list })}
        />
      )}
    </div>
  );
}

interface EntryProps {
  entry: BillingOrderEntry;
  isOpen: boolean;
  onToggle: () => void;
  onPay: (order: OrderRecord) => void;
}

/**
 * One order or refund. Only a pending one offers to be paid, and the note about the wallet depends
 * on the entry's own flag.
 */
function Entry({ entry, isOpen, onToggle, onPay }: EntryProps) {
  const { t, i18n } = useTranslation("settings");
  const details = useEntryDetails();
  const [isBusy, setIsBusy] = useState(false);
  const { kind, id, status, order_type, title, amount, occurred_at } = entry;
  const type = t(ORDER_TYPE_LABELS[order_type]);
  // The table stands further down the module, which works because it is read on render, after the
  // module has finished loading.
  const { label, dot } = STATUSES[status];
  // Pays nothing itself: it fetches the full order, since the list entry isn't an OrderRecord, and
  // hands it up for the payment to go on.
  const pay = async () => {
    setIsBusy(true);
    try {
      onPay(await apiService.call(PAYMENT.ORDER(id)));
    } catch (error) {
      // A failed request ends in a toast, and onPay isn't called, so no dialog opens without an
      // order.
      toastFailure(error, t("membership.orderTracking.queryFailed"));
    }
    // Reached after success and failure alike, because the catch doesn't throw again; otherwise
    // the button would go on loading.
    setIsBusy(false);
  };
  // A refund counts as money coming in and an order as money going out. An entry without a title
  // goes by its type.
  return (
    <MoneyRow
      comesIn={kind === "refund"}
      title={title || type}
      status={{ label: t(label), dot }}
      about={`${type} · ${formatMoment(occurred_at, i18n.language)}`}
      amount={formatYuan(amount)}
      details={details(entry)}
      isOpen={isOpen}
      onToggle={onToggle}
    >
      {entry.is_in_wallet && <p>{t("membership.payment.toWallet")}</p>}
      {status === "pending" && (
        <Button size="small" loading={isBusy} onClick={() => void pay()}>
          {t("membership.payNow")}
        </Button>
      )}
    </MoneyRow>
  );
}

/**
 * Gives each status its words and the colour class of its dot. The Record type demands a line for
 * a newly added status.
 */
const STATUSES: Record<EntryStatus, { label: TextKey; dot: string }> = {
  paid: { label: "settings:billing.tx.status.paid", dot: "bg-success" },
  pending: { label: "settings:billing.tx.status.pending", dot: "bg-warning-mark" },
  payment_failed: { label: "settings:billing.tx.status.paymentFailed", dot: "bg-danger" },
  closed: { label: "settings:billing.tx.status.closed", dot: "bg-faint" },
  refunded: { label: "settings:billing.tx.status.refunded", dot: "bg-info" },
  partially_refunded: { label: "settings:billing.tx.status.partiallyRefunded", dot: "bg-info/60" },
  refunding: { label: "settings:billing.tx.status.refunding", dot: "bg-warning-mark" },
  refund_failed: { label: "settings:billing.tx.status.refundFailed", dot: "bg-danger" },
};

/**
 * A hook that returns a plain function, so that translations are fetched once per render and the
 * function can be called anywhere in it.
 */
function useEntryDetails() {
  const { t, i18n } = useTranslation("settings");
  const methodName = useMethodName();
  // The dash keeps the line: an order not yet paid shows "-" as its payment time, whereas a
  // missing third-party number makes its line vanish.
  const time = (moment: string | undefined) => (moment ? formatMoment(moment, i18n.language) : "-");
  return (entry: BillingOrderEntry): Detail[] => {
    // The empty default lets the next line take fields from an entry that has no business data.
    const { kind, no, third_party_no, reason, failure_reason, business_data = {} } = entry;
    const { package_name, total_credits, duration_months } = business_data;
    const method: Detail = [t("billing.tx.detail.payMethod"), methodName(entry.payment_method)];
    const failure: Detail = [t("billing.tx.detail.failureReason"), failure_reason];
    // Refunds have their own lines, including the number of the order they belong to, and return
    // before the bought content is put together.
    if (kind === "refund")
      return [
        [t("billing.tx.detail.refundNo"), no],
        [t("billing.tx.detail.originalOrderNo"), entry.related_order_no ?? "-"],
        [t("billing.tx.detail.thirdPartyRefundNo"), third_party_no],
        [t("billing.tx.detail.reason"), reason],
        failure,
        [t("billing.tx.detail.initiatedAt"), time(entry.created_at)],
        [t("billing.tx.detail.arrivedAt"), time(entry.refunded_at)],
        method,
      ];
    // Absent parts are filtered out before joining. A package name and 12 months without credits
    // become two parts with one dot between them; with no part at all the text is empty and the
    // money row drops the line.
    const content = [
      package_name,
      total_credits && t("billing.tx.detail.creditsValue", { n: formatCredits(total_credits) }),
      duration_months && t("billing.tx.detail.monthsValue", { n: duration_months }),
    ];
    return [
      [t("billing.tx.detail.orderNo"), no],
      [t("billing.tx.detail.thirdPartyNo"), third_party_no],
      [t("billing.tx.detail.content"), content.filter(Boolean).join(" · ")],
      [t("billing.tx.detail.createdAt"), time(entry.created_at)],
      [t("billing.tx.detail.paidAt"), time(entry.paid_at)],
      method,
      failure,
    ];
  };
}

interface CashMovementProps {
  movement: CashWalletTransaction;
  isOpen: boolean;
  onToggle: () => void;
}

/**
 * One change of the cash wallet. It passes no status and no children, so the row has neither a dot
 * nor actions below its details.
 */
function CashMovement({ movement, isOpen, onToggle }: CashMovementProps) {
  const { t, i18n } = useTranslation("settings");
  // Metadata may be absent; the default lets the credits and package lines read from it and drop
  // out.
  const { transaction_type, description, amount_cny, metadata = {}, created_at } = movement;
  const type = t(CASH_MOVE_LABELS[transaction_type]);
  const time = formatMoment(created_at, i18n.language);
  // The direction comes from the sign of the amount, not from the type. "20.00" comes in and gets
  // a plus; zero and negative amounts get the outgoing arrow and no plus.
  const comesIn = Number(amount_cny) > 0;
  // The description is repeated among the details because the heading cuts a long one short, while
  // the details wrap it.
  return (
    <MoneyRow
      comesIn={comesIn}
      title={description || type}
      about={`${type} · ${time}`}
      amount={`${comesIn ? "+" : ""}${formatYuan(amount_cny)}`}
      details={[
        [t("billing.cash.detail.type"), type],
        [t("billing.cash.detail.description"), description],
        [
          t("billing.cash.detail.credits"),
          metadata.credits && t("billing.cash.detail.creditsValue", { n: formatCredits(metadata.credits) }),
        ],
        [t("billing.cash.detail.package"), metadata.package_name],
        [t("billing.cash.detail.relatedOrder"), movement.related_order_id],
        [t("billing.cash.detail.balanceAfter"), formatYuan(movement.balance_after_cny)],
        [t("billing.cash.detail.time"), time],
      ]}
      isOpen={isOpen}
      onToggle={onToggle}
    />
  );
}

/**
 * Buying a membership borrows the label of the membership order type, so a change to that text
 * shows in both lists.
 */
const CASH_MOVE_LABELS: Record<CashMove, TextKey> = {
  recharge: "settings:billing.cash.type.recharge",
  purchase_membership: "settings:billing.tx.orderType.membership",
  purchase_credit_package: "settings:billing.cash.type.purchaseCreditPackage",
  purchase_addon_package: "settings:billing.cash.type.purchaseAddonPackage",
  llm_auto_topup: "settings:billing.cash.type.autoTopup",
  refund: "settings:billing.cash.type.refund",
};

interface RefundContactDialogProps {
  contact: string;
  /**
   * Receives false when the dialog is closed; the parent must then stop rendering it, since it is
   * always open while mounted.
   */
  onOpenChange: (open: boolean) => void;
}

/** Says with whom refunds begin: the people who run the installation. */
function RefundContactDialog({ contact, onOpenChange }: RefundContactDialogProps) {
  const { t } = useTranslation("settings");
  // The same contact is drawn as the code and opened by the browser button. The image hook is
  // called inside the markup, which holds only as long as no condition is put around it.
  return (
    <Dialog open onOpenChange={onOpenChange}>
      <DialogContent className="max-w-[360px]">
        <DialogHeader>
          <DialogTitle>{t("billing.refund.dialogTitle")}</DialogTitle>
          <DialogDescription>{t("billing.refund.dialogDescription")}</DialogDescription>
        </DialogHeader>
        <PaymentQrCode
          src={usePaymentQrImage(contact)}
          alt={t("billing.refund.qrAlt")}
          scanLabel={t("billing.refund.scanHint")}
          payUrl={contact}
          onOpenBrowser={() => openOutside(contact)}
          openBrowserLabel={t("billing.refund.openBrowser", "在浏览器中打开")}
        />
      </DialogContent>
    </Dialog>
  );
}
