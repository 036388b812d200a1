import { get, patch, post } from "./path.ts";

/*
 * What whoever runs an installation for others sells there: plans, credits and extensions. Money travels as yuan in
 * decimal texts ("19.90"), and so do credits.
 */

/** An organisation's plan. */
export const MEMBERSHIP = {
  TIERS: get<PlanRecord[]>`/membership/tiers`,
  /** All that the page about the membership shows. */
  OVERVIEW: (organizationId: string) => get<MembershipOverview>`/membership/organizations/${organizationId}`,
  /** Sets whether the plan and extensions go on by themselves, paid from the cash wallet; for the owner. */
  UPDATE: (organizationId: string) =>
    patch<MembershipOverview, { auto_renew: boolean }>`/membership/organizations/${organizationId}`,
  /** Buys a plan for whoever has none, or whose plan has expired. */
  PAYMENT_ORDERS: (organizationId: string) =>
    post<OrderRecord, PlanOrder>`/membership/organizations/${organizationId}/payment-orders`,
  ORGANIZATION_PURCHASE: (organizationId: string) =>
    post<OrderRecord, PlanOrder>`/membership/organizations/${organizationId}/purchase`,
  ORGANIZATION_UPGRADE_PREVIEW: (organizationId: string) =>
    post<PlanQuote, PlanChange>`/membership/organizations/${organizationId}/upgrade-preview`,
  /** Moves an organisation to a larger plan, which holds as soon as it is paid. */
  ORGANIZATION_UPGRADE: (organizationId: string) =>
    post<OrderRecord, QuotedChange>`/membership/organizations/${organizationId}/upgrade`,
  DOWNGRADE_PREVIEW: (organizationId: string) =>
    post<PlanQuote, PlanChange>`/membership/organizations/${organizationId}/downgrade-preview`,
  /** Changes to a plan that costs less or the same, from the next period on. Nothing is paid now. */
  DOWNGRADE: (organizationId: string) =>
    post<MembershipOverview, QuotedChange>`/membership/organizations/${organizationId}/downgrade`,
} as const;

/** An account's credits and the money that was paid in. */
export const WALLET = {
  PACKAGES: get<CreditPackage[]>`/wallet/packages`,
  /** Buys a package of credits. */
  RECHARGE: post<OrderRecord, PackageOrder & { organization_id: string }>`/wallet/recharge`,
  /** The transactions of one's own organisation. */
  TRANSACTIONS: get<TransactionPage, TransactionQuery>`/wallet/transactions`,
  ORGANIZATION_TRANSACTIONS: (organizationId: string) =>
    get<TransactionPage, TransactionQuery>`/wallet/organizations/${organizationId}/transactions`,
  /** The transactions as a file for spreadsheet programs, with times of this `timezone`. */
  ORGANIZATION_TRANSACTIONS_EXPORT: (organizationId: string) =>
    get<
      string,
      TransactionFilter & { timezone?: string }
    >`/wallet/organizations/${organizationId}/transactions/export`,
  /** Tells whoever runs the installation that something about this movement is wrong. */
  DISPUTE: (organizationId: string, transactionId: string) =>
    post<
      { sla_deadline?: string },
      { reason: string }
    >`/wallet/organizations/${organizationId}/transactions/${transactionId}/dispute`,
  ORGANIZATION_CASH_TRANSACTIONS: (organizationId: string) =>
    get<CashTransactionPage, TransactionQuery>`/wallet/organizations/${organizationId}/cash/transactions`,
  /** Pays money into an organisation's wallet. */
  ORGANIZATION_CASH_WALLET_RECHARGE: (organizationId: string) =>
    post<
      OrderRecord,
      { amount_cny: string; payment_method?: string }
    >`/wallet/organizations/${organizationId}/cash/recharge`,
} as const;

export const PAYMENT = {
  /** One's own orders and their refunds, the newest first. */
  MY_ORDERS: get<EntryPage, EntryQuery>`/payment/orders`,
  /** The payments of everybody in the organisation. */
  ORGANIZATION_TRANSACTIONS: (organizationId: string) =>
    get<EntryPage, EntryQuery>`/payment/organizations/${organizationId}/transactions`,
  /** Asks the payment service for news, if need be. */
  QUERY: get<OrderRecord & { status: OrderStatus }, { order_no: string }>`/payment/orders/query`,
  /** Cancels an order; refused with ORDER_PAID when somebody has paid it before. */
  CANCEL: post<OrderRecord, { order_no: string }>`/payment/orders/cancel`,
  ORDER: (orderId: string) => get<OrderRecord>`/payment/orders/${orderId}`,
  /** Chooses another way to pay: answers the order that takes the old one's place. */
  CHANGE_METHOD: (orderId: string) =>
    post<OrderRecord, { payment_method: string }>`/payment/orders/${orderId}`,
  /** Tells that there is news of an order; asked by the payment service. */
  NOTIFY: post<null, { order_no: string }>`/payment/notify`,
} as const;

/** What a plan allows. Null is no limit. */
export interface Allowances {
  max_members: number | null;
  storage_bytes: number | null;
  max_documents: number | null;
  max_tables: number | null;
  max_groups: number | null;
}

export interface PlanRecord {
  id: string;
  name: string;
  /** "free" for the one that costs nothing. */
  tier_type: string;
  monthly_price: string;
  recommended: boolean;
  entitlements: Allowances & { included_credits: string };
}

/** A plan as it is offered to one organisation. */
export interface PlanOffer extends PlanRecord {
  current: boolean;
  action: "new" | "upgrade" | "downgrade" | "switch";
  button: { label: string; disabled: boolean };
}

export interface MembershipRecord {
  /** The membership's id; missing for an organisation that pays for no plan. */
  membership_id?: string;
  lifecycle_state: "free" | "active" | "expired";
  tier: PlanName | null;
  start_date?: string;
  end_date?: string;
  days_until_expiry?: number;
  billing_cycle: "monthly";
  is_expired: boolean;
  /** Whether the membership has expired and everything still holds for some days. */
  in_grace_period: boolean;
  grace_days_remaining?: number;
}

interface PlanName {
  id: string;
  name: string;
  tier_type: string;
  price: string;
}

export interface MembershipOverview {
  membership: MembershipRecord;
  scheduled_change: { target_tier: PlanName; effective_at: string } | null;
  has_credits: boolean;
  /** The credits that the plan includes in this period; for owner and admins, as all amounts. */
  credits?: {
    included: string;
    consumed: string;
    remaining: string;
    /** Another organisation of the same owner has this month's free ones. */
    are_elsewhere: boolean;
  };
  wallet?: {
    /** Credits that were bought, and those of them that agents at work may still need. */
    available_credits_precise: string;
    credits_frozen_precise: string;
    available_cny: string;
  };
  /** What the organisation may have, with what extensions add. */
  allowances: Allowances;
  extensions: HeldExtension[];
  offers: PlanOffer[];
  /** How orders can be paid. None: nothing can be bought on this installation. */
  payments: { methods: string[] };
  /** Still to be paid, by whichever window or device it was ordered. */
  open_order: OrderRecord | null;
  auto_renew: boolean;
  /** Where people reach whoever runs the installation, as for refunds. */
  contact?: string;
  website?: string;
}

export interface CreditPackage {
  id: string;
  name: string;
  credits: string;
  price: string;
}

/** More of what a plan allows, for some months. */
export interface ExtensionRecord {
  id: string;
  name: string;
  adds: Partial<Allowances>;
  months: number;
  price: string;
}

export interface HeldExtension {
  id: string;
  name: string;
  adds: Partial<Allowances>;
  end_date: string;
  auto_renew: boolean;
}

/**
 * An order of a plan. Without a method it is paid by the first that the installation takes; "organization_wallet" pays
 * at once.
 */
export interface PlanOrder {
  tier_id: string;
  payment_method?: string;
}

export interface PackageOrder {
  package_id: string;
  payment_method?: string;
}

export interface PlanChange {
  target_tier_id: string;
}

/** A change of plan, with the token of the quote that people have agreed to. */
export interface QuotedChange extends PlanChange {
  quote_token: string;
  payment_method?: string;
}

export interface PlanQuote {
  /** What stands for this offer when it is ordered; good for ten minutes. */
  quote_token: string;
  /** What is to be paid now. */
  amount: string;
  impact: { remaining_days: number; effective_at: string };
}

export const ORDER_TYPES = [
  "membership",
  "credits",
  "billing_addon",
  "storage_package",
  "cash_wallet",
] as const;
export type OrderType = (typeof ORDER_TYPES)[number];

/**
 * "completed" is paid, and what was bought is there. "paid" is paid when it no longer could be granted, as after the
 * order's end: the money lies in the cash wallet.
 */
export const ORDER_STATUSES = ["paying", "paid", "completed", "failed", "cancelled", "expired"] as const;
export type OrderStatus = (typeof ORDER_STATUSES)[number];

export interface OrderRecord {
  order_id: string;
  order_no: string;
  order_type: OrderType;
  /** The name of what is bought on this installation; empty for money that is paid in. */
  title: string;
  amount: string;
  created_at: string;
  expired_at: string;
  payment_method: string;
  payment_status: OrderStatus;
  benefit_status: "pending" | "granted" | "to_wallet" | "none";
  /** A page to pay on, a picture of a code to scan, or both. */
  payment_data: { pay_url?: string; qr_image?: string };
  /** The methods by which the order can be paid now: "organization_wallet" and those of the installation. */
  allowed_actions: Record<string, boolean>;
  failure_reason?: string;
}

export type EntryStatus =
  | "paid"
  | "pending"
  | "payment_failed"
  | "closed"
  | "refunded"
  | "partially_refunded"
  | "refunding"
  | "refund_failed";

/** An order, or a refund, which stands by itself. */
export interface BillingOrderEntry {
  kind: "order" | "refund";
  id: string;
  /** The number of the order or the refund. */
  no: string;
  status: EntryStatus;
  order_type: OrderType;
  title: string;
  amount: string;
  /** When the order was paid or refunded, else when it began. */
  occurred_at: string;
  created_at: string;
  payment_method: string;
  /** The payment service's own number. */
  third_party_no?: string;
  failure_reason?: string;
  paid_at?: string;
  /** Set when what was ordered could no longer be granted: the money lies in the cash wallet. */
  is_in_wallet?: true;
  business_data?: { package_name?: string; total_credits?: string; duration_months?: number };
  related_order_no?: string;
  reason?: string;
  refunded_at?: string;
}

export interface EntryPage {
  entries: BillingOrderEntry[];
  total: number;
}

export type EntryQuery = {
  organization_id?: string;
  order_type?: OrderType;
  /** The status of orders to find; their refunds are left out then. */
  status?: OrderStatus;
  /** How many entries to answer: 20 unless said otherwise, 100 at most. */
  limit?: number;
  offset?: number;
};

export const CREDIT_MOVES = [
  "recharge",
  "consume",
  "grant",
  "expire",
  "refund",
  "freeze",
  "unfreeze",
] as const;
export type CreditMove = (typeof CREDIT_MOVES)[number];

export const CASH_MOVES = [
  "recharge",
  "purchase_membership",
  "purchase_credit_package",
  "purchase_addon_package",
  "llm_auto_topup",
  "refund",
] as const;
export type CashMove = (typeof CASH_MOVES)[number];

export type TransactionFilter = {
  transaction_type?: string;
  created_after?: string;
  created_before?: string;
  /** Words to find in descriptions and ids. */
  search?: string;
  order_by?: "created_at" | "-created_at" | "amount" | "-amount";
};

export type TransactionQuery = TransactionFilter & { limit?: number; offset?: number };

export interface TransactionPage {
  transactions: CreditTransaction[];
  total: number;
}

interface Transaction {
  id: string;
  /** The name of what was bought, or of the model; may be empty. */
  description: string;
  related_order_id?: string;
  created_at: string;
}

/** One movement of credits: below zero when they went. */
export interface CreditTransaction extends Transaction {
  transaction_type: CreditMove;
  amount: string;
  balance_after: string;
  /** The person whose agent used the credits. */
  user_id?: string;
  display_name?: string;
}

export interface CashTransactionPage {
  transactions: CashWalletTransaction[];
  total: number;
}

export interface CashWalletTransaction extends Transaction {
  transaction_type: CashMove;
  amount_cny: string;
  balance_after_cny: string;
  metadata?: { credits?: string; package_name?: string };
}

/** A month of an organisation. */
export interface InvoiceRecord {
  /** The invoice's month, such as "2026-03". */
  id: string;
  paid: string;
  refunded: string;
  credits_used: string;
}

export interface InvoiceDetail extends InvoiceRecord {
  entries: BillingOrderEntry[];
}

/** Buys a package from the cash wallet whenever the credits are used up. */
export interface BillingPolicy {
  auto_topup: boolean;
  package_id: string | null;
}

/** Owner and admins hear of it once when the credits fall below each. */
export interface LowBalanceConfig {
  enabled: boolean;
  warning: string;
  critical: string;
}

/** Gateway message to an organisation's windows: its plan, credits or orders are others now. */
export const PAYMENT_EVENT = { CHANGED: "billing.changed" } as const;

export interface BillingChangedPayload {
  organization_id: string;
}
