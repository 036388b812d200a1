import type { Allowances } from "#protocol/api/payment.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";

/** "1234.5" as "¥1,234.50". */
export function formatYuan(amount: string | number): string {
  const value = Number(amount);
  const digits = Math.abs(value).toLocaleString(getCurrentLanguage(), {
    minimumFractionDigits: 2,
    maximumFractionDigits: 2,
  });
  return `${value < 0 ? "−" : ""}¥${digits}`;
}

/** What somebody may type as an amount of money. It travels as it was typed: a fraction isn't exact. */
export const isAmount = (text: string): boolean => /^\d{1,7}(\.\d{1,2})?$/.test(text) && Number(text) > 0;

/** How much of what the plan includes is used, in whole percent. */
export function usagePercent(consumed: string | undefined, included: string | undefined): number {
  const [used, all] = [Number(consumed) || 0, Number(included) || 0];
  return all > 0 ? Math.min(100, Math.max(0, Math.round((used / all) * 100))) : 0;
}

export const ALLOWANCE_LABELS: Record<keyof Allowances, TextKey> = {
  max_members: "settings:membership.entitlements.members",
  storage_bytes: "settings:membership.entitlements.storage",
  max_documents: "settings:membership.entitlements.documents",
  max_tables: "settings:membership.entitlements.tables",
  max_groups: "settings:membership.entitlements.groups",
};

export const ALLOWANCE_NAMES = Object.keys(ALLOWANCE_LABELS) as (keyof Allowances)[];

export const formatAllowance = (name: keyof Allowances, limit: number): string =>
  name === "storage_bytes" ? formatFileSize(limit) : limit.toLocaleString(getCurrentLanguage());
