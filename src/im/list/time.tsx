/*
 * Puts a timestamp into words in one of four formats. IMTime draws the result of useIMTime in a
 * time element, with the full moment as its tooltip; useIMTime also serves where plain text is
 * needed.
 */
import { useTranslation } from "react-i18next";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { formatMoment, formatTime } from "#src/ui/times.ts";
import { useToday } from "#src/ui/useToday.ts";
import { formatIMConversationTime, formatIMDateSeparator, formatIMMessageTime } from "../model/times.ts";

/**
 * All are called with the same four arguments: timestamp, translator, language and today. `time`
 * needs no translator and takes it just to keep the locale in third place.
 */
const FORMATS = {
  /** Where the day stands above. */
  time: (iso: string, _t: unknown, locale: string) => formatTime(iso, locale),
  message: formatIMMessageTime,
  day: formatIMDateSeparator,
  conversation: formatIMConversationTime,
};

/** A time in words, which are others tomorrow. */
export function useIMTime(iso: string, format: keyof typeof FORMATS = "message"): string {
  const { t, i18n } = useTranslation("kivchat");
  const today = useToday();
  return FORMATS[format](iso, t, i18n.language, today);
}

export const IMTime = ({ iso, format }: { iso: string; format?: keyof typeof FORMATS }) => (
  <time
    dateTime={iso}
    title={formatMoment(iso, getCurrentLanguage())}
    className="shrink-0 text-xs text-faint tabular-nums"
  >
    {useIMTime(iso, format)}
  </time>
);
