import { useTranslation } from "react-i18next";
import { useToday } from "#src/ui/useToday.ts";
import { formatIMConversationTime, formatIMDateSeparator, formatIMMessageTime } from "../model/times.ts";

const FORMATS = {
  message: formatIMMessageTime,
  day: formatIMDateSeparator,
  conversation: formatIMConversationTime,
};

/** In words, which are others tomorrow. */
export function useIMTime(iso: string, format: keyof typeof FORMATS = "message"): string {
  const { t, i18n } = useTranslation("kivchat");
  const today = useToday();
  return FORMATS[format](iso, t, i18n.language, today);
}

export const IMTime = ({ iso, format }: { iso: string; format?: keyof typeof FORMATS }) => (
  <time dateTime={iso} className="shrink-0 text-xs text-faint tabular-nums">
    {useIMTime(iso, format)}
  </time>
);
