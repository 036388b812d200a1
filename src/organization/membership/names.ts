/*
 * Turns order types and payment methods into words in the reader's language, for wherever orders
 * are listed or paid.
 */
import { useTranslation } from "react-i18next";
import type { OrderRecord, OrderType } from "#protocol/api/payment.ts";
import type { TextKey } from "#src/locales/textKey.ts";

/**
 * The Record type makes a missing order type a compile error. The keys name their namespace, so
 * they don't depend on the one a caller has chosen.
 */
export const ORDER_TYPE_LABELS: Record<OrderType, TextKey> = {
  membership: "settings:billing.tx.orderType.membership",
  credits: "settings:billing.tx.orderType.credits",
  storage_package: "settings:billing.tx.orderType.storagePackage",
  billing_addon: "settings:billing.tx.orderType.billingAddon",
  cash_wallet: "settings:billing.tx.orderType.cashWallet",
};

/** What somebody ordered: "Plan · Team". */
export function useOrderName() {
  const { t } = useTranslation("settings");
  // An empty or missing title is filtered out, so the type stands alone without a trailing dot.
  return ({ order_type, title }: Pick<OrderRecord, "order_type" | "title">) =>
    [t(ORDER_TYPE_LABELS[order_type]), title].filter(Boolean).join(" · ");
}

/** An installation may take payments by methods that nobody here has heard of. */
export function useMethodName() {
  const { t } = useTranslation("settings");
  const names: Partial<Record<string, string>> = {
    alipay: t("membership.methods.alipay", "支付宝"),
    wechat: t("membership.methods.wechat", "微信支付"),
    organization_wallet: t("membership.methods.wallet", "现金钱包"),
  };
  // An unknown method is shown under its raw name instead of as a blank.
  return (method: string) => names[method] ?? method;
}
