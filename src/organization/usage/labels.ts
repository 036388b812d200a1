/*
 * Maps the keys that billing answers carry to translation keys. The scene and charge tables must
 * name each member of their type, so a new one doesn't compile until it is added here.
 */
import type { ChargeStatus, UsageScene } from "#protocol/api/billing.ts";
import type { TextKey } from "#src/locales/textKey.ts";

export const SCENE_LABELS: Record<UsageScene, TextKey> = {
  main_chat: "settings:usage.ledger.sceneMainChat",
  sub_agent: "settings:usage.ledger.sceneSubAgent",
  memory: "settings:usage.ledger.sceneMemory",
  compact: "settings:usage.ledger.sceneCompact",
  other: "settings:usage.ledger.sceneOther",
};

/**
 * Partial, because meters are open-ended: an unlisted one gives undefined, and the lists then show
 * the raw key.
 */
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
