import type { ChargeStatus, UsageScene } from "#protocol/api/billing.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";

export const SCENE_LABELS: Record<UsageScene, TextKey> = {
  main_chat: "settings:usage.ledger.sceneMainChat",
  sub_agent: "settings:usage.ledger.sceneSubAgent",
  memory: "settings:usage.ledger.sceneMemory",
  compact: "settings:usage.ledger.sceneCompact",
  other: "settings:usage.ledger.sceneOther",
};

const METER_LABELS: Partial<Record<string, TextKey>> = {
  "llm.tokens": "settings:usage.meterLabels.llmTokens",
};

export const meterLabel = (meterKey: string): TextKey | undefined => METER_LABELS[meterKey];

/** What a request costs whom. Most cost the organisation's own key, which needs no words. */
export const CHARGE_LABELS: Record<ChargeStatus, TextKey | undefined> = {
  charged: undefined,
  own_key: undefined,
  personal: "settings:usage.charge.personal",
  local: "settings:usage.charge.local",
};

/** "12.5" as people read it; the least bit of use doesn't look like none. */
export function formatCredits(credits: string | number): string {
  const value = Number(credits);
  const format = (shown: number, maximumFractionDigits: number) =>
    shown.toLocaleString(getCurrentLanguage(), { maximumFractionDigits });
  if (value > 0 && value < 0.01) return `< ${format(0.01, 2)}`;
  return format(value, value < 10 ? 2 : value < 100 ? 1 : 0);
}
