import type { OrganizationRole } from "./organization.ts";
import { get, patch, path, post, put, remove } from "./path.ts";
import type {
  BillingPolicy,
  ExtensionRecord,
  InvoiceDetail,
  InvoiceRecord,
  LowBalanceConfig,
  OrderRecord,
  PackageOrder,
} from "./payment.ts";

/** What organisations and people pay for, and how. */
export const BILLING_ORGANIZATION = {
  /** What a plan can be extended by, but for storage. */
  ADDON_PACKAGES: get<ExtensionRecord[]>`/services/billing/addon-packages`,
  ADDON_PACKAGE_PURCHASE: (organizationId: string) =>
    post<
      OrderRecord,
      PackageOrder
    >`/services/billing/organizations/${organizationId}/addon-packages/purchase`,
  STORAGE_PACKAGES: get<ExtensionRecord[]>`/services/billing/storage-packages`,
  STORAGE_PACKAGE_PURCHASE: (organizationId: string) =>
    post<
      OrderRecord,
      PackageOrder
    >`/services/billing/organizations/${organizationId}/storage-packages/purchase`,
  /** An extension, of storage or anything else, ends with its period. */
  STORAGE_CANCEL: (organizationId: string, extensionId: string) =>
    post`/services/billing/organizations/${organizationId}/storage-subscriptions/${extensionId}/cancel`,
  /** Has an extension go on, paid from the cash wallet. */
  STORAGE_ENABLE_AUTO_RENEW: (organizationId: string, extensionId: string) =>
    post`/services/billing/organizations/${organizationId}/storage-subscriptions/${extensionId}/enable-auto-renew`,
  /** What so much of a service costs here. */
  COST_ESTIMATE: post<{ credits: string }, CostQuestion>`/services/billing/cost-estimate`,
  /** The last days and the last requests. */
  SUMMARY: (organizationId: string) =>
    get<BillingSummary, SummaryQuery>`/services/billing/organizations/${organizationId}/summary`,
  /** The last months with what they cost, also those without anything in them. */
  INVOICE_OVERVIEW: (organizationId: string) =>
    get<
      InvoiceRecord[],
      { months?: number }
    >`/services/billing/organizations/${organizationId}/invoices/overview`,
  /** The months in which something was paid or used, the last first. */
  INVOICES: (organizationId: string) =>
    get<
      InvoiceRecord[],
      { limit?: number; offset?: number }
    >`/services/billing/organizations/${organizationId}/invoices`,
  INVOICE_DETAIL: (organizationId: string, invoiceId: string) =>
    get<InvoiceDetail>`/services/billing/organizations/${organizationId}/invoices/${invoiceId}`,
  /** What was used: owner and admins see everybody's use, others their own. */
  USAGE_DASHBOARD: (organizationId: string) =>
    get<UsageDashboard, UsagePeriod>`/services/billing/organizations/${organizationId}/usage`,
  /** What members use, for owner and admins, the highest first. */
  MEMBER_USAGE: (organizationId: string) =>
    get<MemberUsageRecord[], UsagePeriod>`/services/billing/organizations/${organizationId}/usage/members`,
  /** Single requests to models, the newest first. */
  USAGE_EVENTS: (organizationId: string) =>
    get<UsageEventPage, UsageEventQuery>`/services/billing/organizations/${organizationId}/usage/events`,
  /** The figures of use as a file for spreadsheet programs; takes `start_date`, `end_date` and `timezone`, too. */
  USAGE_EXPORT: (organizationId: string) =>
    path`/services/billing/organizations/${organizationId}/billing/export`,
  /** Who used how much, as such a file; takes `start_date` and `end_date`. */
  MEMBER_USAGE_EXPORT: (organizationId: string) =>
    path`/services/billing/organizations/${organizationId}/usage/members/export`,
  SERVICE_CATALOG: (organizationId: string) =>
    get<{ services: CatalogService[] }>`/services/billing/organizations/${organizationId}/service-catalog`,
  /**
   * Switches services on or off: false does that for everybody in the organisation. Those that aren't named stay as
   * they are.
   */
  SERVICE_POLICY: (organizationId: string) =>
    patch<
      ServicePolicy,
      Partial<ServicePolicy>
    >`/services/billing/organizations/${organizationId}/service-policy`,
  POLICY: (organizationId: string) =>
    get<BillingPolicy>`/services/billing/organizations/${organizationId}/policy`,
  /** Saves the policy; for the owner. */
  SAVE_POLICY: (organizationId: string) =>
    put<BillingPolicy, BillingPolicy>`/services/billing/organizations/${organizationId}/policy`,
  LOW_BALANCE_CONFIG: (organizationId: string) =>
    get<LowBalanceConfig>`/services/billing/organizations/${organizationId}/low-balance`,
  SAVE_LOW_BALANCE_CONFIG: (organizationId: string) =>
    put<LowBalanceConfig, LowBalanceConfig>`/services/billing/organizations/${organizationId}/low-balance`,
} as const;

/** How much each member may spend. */
export const MEMBER_BUDGET = {
  POLICIES: get<MemberBudgetPolicy[], { organization_id: string }>`/services/billing/member-budget-policies`,
  /** Takes the place of the one for the same member, or for everybody. */
  SAVE_POLICY: put<MemberBudgetPolicy, SaveBudgetRequest>`/services/billing/member-budget-policies`,
  DELETE_POLICY: (policyId: string) => remove`/services/billing/member-budget-policies/${policyId}`,
  SAVE_MANY: (organizationId: string) =>
    post<
      MemberBudgetPolicy[],
      { items: BudgetLimits[] }
    >`/services/billing/organizations/${organizationId}/member-budgets`,
  DELETE_OF_MEMBER: (organizationId: string, userId: string) =>
    remove`/services/billing/organizations/${organizationId}/member-budgets/${userId}`,
  /** All members with what they have used of their budgets; somebody who manages none sees themselves. */
  USAGE_SUMMARY: get<MemberBudgetUse[], { organization_id: string }>`/services/billing/member-usage-summary`,
  MY_USAGE: get<MemberUsageStatus, { organization_id: string }>`/services/billing/my-usage`,
  /** The roles for which no budget holds. */
  EXEMPT_ROLES: get<
    { exempt_roles: OrganizationRole[] },
    { organization_id: string }
  >`/services/billing/member-budget-exempt-roles`,
  SAVE_EXEMPT_ROLES: patch<
    null,
    { organization_id: string; exempt_roles: OrganizationRole[] }
  >`/services/billing/member-budget-exempt-roles`,
} as const;

/** Gateway messages about what people may use. */
export const BILLING_EVENT = {
  /** Told to one person: their budget is used up, or leaves room again. */
  MEMBER_LIMIT: "billing.member_limit",
} as const;

export interface MemberLimitPayload {
  organization_id: string;
}

/** The header of a request to a model that says what it is for, as JSON. It isn't passed on to the service. */
export const USE_HEADER = "x-norvane-use";

export const USAGE_SCENES = ["main_chat", "sub_agent", "memory", "compact", "other"] as const;
export type UsageScene = (typeof USAGE_SCENES)[number];

/** What a request to a model is for. */
export interface UsePurpose {
  organization_id: string;
  scene: UsageScene;
  session_id?: string;
  run_id?: string;
}

/**
 * Either the last `days` (30 unless said otherwise, 366 at most), or all from one day to another, such as
 * "2026-03-01" to "2026-03-31". Days are those of the installation.
 */
export type UsagePeriod = { days?: number; start_date?: string; end_date?: string };

export interface UsageFigures {
  /** A decimal figure, such as "12.5". */
  total_credits: string;
  total_tokens: number;
  /** How many requests there were. */
  event_count: number;
}

export interface UsageDashboard extends UsageFigures {
  /** Whose use the figures tell. */
  scope: "organization" | "own";
  start_date: string;
  end_date: string;
  /** The time zone in which the days begin. */
  time_zone: string;
  /** The use of each day of the period, also of days without any. */
  by_day: (UsageFigures & { date: string })[];
  by_model: (UsageFigures & { model_name: string; model_display_name: string })[];
  by_scene: (UsageFigures & { scene_key: UsageScene })[];
  by_meter: (UsageFigures & MeterUse)[];
}

interface MeterUse {
  /** What was measured, such as "llm.tokens". */
  meter_key: string;
  quantity: number;
}

export interface MemberUsageRecord extends UsageFigures {
  user_id: string;
  display_name: string;
  avatar: string;
  /** The member's share of what all have used together. */
  percentage: number;
  by_meter: (MeterUse & { credits: string })[];
}

/**
 * Whose the model is: the organisation's credits pay for a "charged" one; its own key, or the person's, or a server of
 * their own cost nothing here.
 */
export type ChargeStatus = "charged" | "own_key" | "personal" | "local";

/** What an organisation can switch off. */
export type ServicePolicy = { "llm.tokens": boolean };

/** What an organisation uses. Windows have their own words for those that they know. */
export interface CatalogService {
  service_key: string;
  name: string;
  description: string;
  unit: string;
  /** The price in credits for each unit; missing where it depends. */
  unit_price?: string;
  is_enabled: boolean;
  can_switch: boolean;
}

export interface CostQuestion {
  organization_id: string;
  meter_key: string;
  /** How many tokens a model reads for the first time. */
  quantity: number;
  provider_key?: string;
  model_name?: string;
}

/** The period and the number of requests to show: 30 days and 20 requests unless said otherwise. */
export type SummaryQuery = { days?: number; event_limit?: number };

export interface BillingSummary extends UsageFigures {
  recent_events: UsageEvent[];
}

/** One request to a model. */
export interface UsageEvent {
  id: string;
  user_id: string;
  display_name: string;
  meter_key: string;
  scene_key: UsageScene;
  /** How many tokens were read and written. */
  quantity: number;
  amount: string;
  charge_status: ChargeStatus;
  /** Whether the amount is a guess, as the service didn't say how much it was. */
  is_estimated: boolean;
  model_name: string;
  model_display_name: string;
  /** The conversation's name, which only its owner learns. */
  task_name?: string;
  biz_id?: string;
  occurred_at: string;
}

export interface UsageEventPage {
  events: UsageEvent[];
  total: number;
}

/** What narrows down the list. */
type UsageFilter = {
  user_id?: string;
  meter_key?: string;
  scene_key?: UsageScene;
  /** Words to find in the names of model and member. */
  search?: string;
};

export type UsageEventQuery = UsageFilter & {
  /** How many entries to answer: 20 unless said otherwise, 100 at most. */
  limit?: number;
  offset?: number;
  occurred_after?: string;
  occurred_before?: string;
  order_by?: "occurred_at" | "-occurred_at";
};

/** How much somebody may spend, in credits; null is no limit. */
export interface BudgetLimits {
  /** Whose budget it is; null for everybody who has none of their own. */
  user_id: string | null;
  monthly_limit: string | null;
  daily_limit: string | null;
}

export interface SaveBudgetRequest extends BudgetLimits {
  organization_id: string;
}

export interface MemberBudgetPolicy extends BudgetLimits {
  id: string;
}

/** Whose budget holds for somebody; null where none does. */
export type BudgetSource = "member" | "default" | null;

export interface MemberUsageStatus {
  policy_source: BudgetSource;
  monthly_used: string;
  monthly_limit: string | null;
  /** When the month and the day end, from which on the use counts anew. */
  monthly_resets_at: string;
  daily_used: string;
  daily_limit: string | null;
  daily_resets_at: string;
}

export interface MemberBudgetUse extends MemberUsageStatus {
  user_id: string;
  /** Whether the member's role has no budget. */
  is_exempt: boolean;
}
