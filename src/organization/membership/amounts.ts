import type { Allowances } from "#protocol/api/payment.ts";
import { type DecimalSign, decimalSign, withDecimalPoints } from "#protocol/tables/numberText.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";

/**
 * An amount of money as it travels, from what somebody typed: "1234.50" for "1.234,50". Nothing for what is none. It
 * stays a text, since a fraction isn't exact.
 */
export function typedAmount(
  typed: string,
  decimal: DecimalSign = decimalSign(getCurrentLanguage()),
): string | undefined {
  const text = typed.normalize("NFKC").trim();
  if (!/^(\d+|\d{1,3}([.,]\d{3})+)([.,]\d{1,2})?$/.test(text)) return undefined;
  const amount = withDecimalPoints(text, decimal);
  return /^\d{1,7}(\.\d{1,2})?$/.test(amount) && Number(amount) > 0 ? amount : undefined;
}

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
