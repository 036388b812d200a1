/*
 * Words an amount by its meter: a table gives the format for known meters, and others use the unit
 * the caller passes. Without a usable number or a unit the result is "", which callers use to fall
 * back to something else.
 */
import { formatTokens, withDecimals } from "#src/services/figures.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";

/** How much of something was used, in the unit in which it is counted. Empty where that isn't known. */
export function formatUsageQuantity(
  meterKey: string,
  quantity: string | number | null | undefined,
  unitLabel = "",
): string {
  // Number("") and Number(null) are both 0 and would read as "0 tokens"; undefined turns into NaN
  // by itself.
  const value = quantity === "" || quantity === null ? NaN : Number(quantity);
  if (!Number.isFinite(value)) return "";
  const format = FORMATS[meterKey.trim()];
  // A known meter ignores the caller's unit.
  if (format) return format(value);
  const label = unitLabel.trim();
  // An empty label makes the whole result empty, so no bare number gets out.
  return label && `${value.toLocaleString(getCurrentLanguage(), { maximumFractionDigits: 2 })} ${label}`;
}

const FORMATS: Partial<Record<string, (value: number) => string>> = {
  "llm.tokens": tokens,
  "rag.embedding.tokens": tokens,
  "storage.bytes": formatFileSize,
  "storage.oss.bytes": formatFileSize,
  "storage.gb_day": (value) =>
    i18n.t("settings:usage.units.gbDays", "{{value}} GB·天", { value: withDecimals(value, 3) }),
  "speech.asr.seconds": (value) =>
    Math.abs(value) >= 3600 ? `${withDecimals(value / 3600, 1)}h` : minutesOrSeconds(value),
  "speech.tts.characters": (value) =>
    i18n.t("settings:usage.units.characters", "{{value}} 字符", {
      value: value.toLocaleString(getCurrentLanguage()),
    }),
  "media.image.count": (value) => i18n.t("settings:usage.units.pictures", "{{value}} 张", { value }),
  "media.video.seconds": minutesOrSeconds,
  "media.bgm.seconds": minutesOrSeconds,
};

function tokens(value: number): string {
  return i18n.t("settings:usage.units.tokens", "{{value}} tokens", { value: formatTokens(value) });
}

/**
 * There are no hours here: 7200 seconds of video are given as 120 minutes, while
 * speech.asr.seconds switches to hours before it gets here.
 */
function minutesOrSeconds(value: number): string {
  return Math.abs(value) >= 60 ? `${withDecimals(value / 60, 1)}min` : `${value.toFixed(0)}s`;
}
