import { path } from "./path.ts";

/** What organisations and people pay for, and how. */
export const BILLING_ORGANIZATION = {
  ADDON_PACKAGES: "/services/billing/addon-packages",
  COST_ESTIMATE: "/services/billing/cost-estimate",
  ADDON_PACKAGE_PURCHASE: (organizationId: string) =>
    path`/services/billing/organizations/${organizationId}/addon-packages/purchase`,
  SUMMARY: (organizationId: string) => path`/services/billing/organizations/${organizationId}/summary`,
  INVOICE_OVERVIEW: (organizationId: string) =>
    path`/services/billing/organizations/${organizationId}/invoices/overview`,
  INVOICES: (organizationId: string) => path`/services/billing/organizations/${organizationId}/invoices`,
  INVOICE_DETAIL: (organizationId: string, invoiceId: string) =>
    path`/services/billing/organizations/${organizationId}/invoices/${invoiceId}`,
  USAGE_DASHBOARD: (organizationId: string) => path`/services/billing/organizations/${organizationId}/usage`,
  MEMBER_USAGE: (organizationId: string) =>
    path`/services/billing/organizations/${organizationId}/usage/members`,
  USAGE_EVENTS: (organizationId: string) =>
    path`/services/billing/organizations/${organizationId}/usage/events`,
  SERVICE_CATALOG: (organizationId: string) =>
    path`/services/billing/organizations/${organizationId}/service-catalog`,
  SERVICE_POLICY: (organizationId: string) =>
    path`/services/billing/organizations/${organizationId}/service-policy`,
  POLICY: (organizationId: string) => path`/services/billing/organizations/${organizationId}/policy`,
  LOW_BALANCE_CONFIG: (organizationId: string) =>
    path`/services/billing/organizations/${organizationId}/low-balance`,
} as const;

export const MEMBERSHIP = {
  TIERS: "/membership/tiers",
  ORGANIZATION_PURCHASE: (organizationId: string) =>
    path`/membership/organizations/${organizationId}/purchase`,
  ORGANIZATION_UPGRADE: (organizationId: string) => path`/membership/organizations/${organizationId}/upgrade`,
  ORGANIZATION_UPGRADE_PREVIEW: (organizationId: string) =>
    path`/membership/organizations/${organizationId}/upgrade-preview`,
} as const;

/** Credits and money that were paid in. */
export const WALLET = {
  PACKAGES: "/wallet/packages",
  RECHARGE: "/wallet/recharge",
  TRANSACTIONS: "/wallet/transactions",
  ORGANIZATION_TRANSACTIONS: (organizationId: string) =>
    path`/wallet/organizations/${organizationId}/transactions`,
  ORGANIZATION_TRANSACTIONS_EXPORT: (organizationId: string) =>
    path`/wallet/organizations/${organizationId}/transactions/export`,
  ORGANIZATION_CASH_TRANSACTIONS: (organizationId: string) =>
    path`/wallet/organizations/${organizationId}/cash/transactions`,
  ORGANIZATION_CASH_WALLET_RECHARGE: (organizationId: string) =>
    path`/wallet/organizations/${organizationId}/cash/recharge`,
} as const;

/** Orders with the payment providers; an order is named by its number in the query. */
export const PAYMENT = {
  MY_ORDERS: "/payment/orders",
  QUERY: "/payment/orders/query",
  CANCEL: "/payment/orders/cancel",
  ORGANIZATION_TRANSACTIONS: (organizationId: string) =>
    path`/payment/organizations/${organizationId}/transactions`,
} as const;
