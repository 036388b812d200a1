/*
 * Lets a person choose the date format, the time format and the time zone of a field. The
 * component keeps no state: it completes the incoming formatting, shows the result, and hands a
 * whole new formatting to onChange at each choice.
 */
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import type { DateFormatting } from "#protocol/tables/model.ts";
import {
  DATE_FORMATS,
  nameOfDateFormat,
  normalizeDateFieldFormatting,
  TIME_FORMATS,
} from "#src/ui/dateFormats.ts";
import { Field } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";

interface DateTimeFormatSettingsProps {
  formatting: Partial<DateFormatting> | undefined;
  onChange: (formatting: DateFormatting) => void;
}

/** How the dates of a field show, and whether they have a time. */
export function DateTimeFormatSettings({ formatting, onChange }: DateTimeFormatSettingsProps) {
  const { t } = useTranslation("field");
  // Completing a partial formatting first means that a change of one part, spread over this
  // object, still hands on the other parts as well.
  const now = normalizeDateFieldFormatting(formatting ?? null);
  // The current zone comes first so that the select can show it even if the platform's list lacks
  // it. The Set drops repeats: with UTC as the current zone, UTC appears once, at the top. The
  // list is long, so it is rebuilt just when the zone changes.
  const zones = useMemo(
    () => [...new Set([now.timeZone, "UTC", ...Intl.supportedValuesOf("timeZone")])],
    [now.timeZone],
  );
  // Choosing "None" as the time hides the zone but leaves timeZone in the formatting, so it is
  // there again when a time comes back.
  return (
    <>
      <Field label={t("fieldSettingPanel.datetime.dateFormat", "日期格式")}>
        <Select
          value={now.date}
          onValueChange={(date) => onChange({ ...now, date })}
          options={[...new Set([normalizeDateFieldFormatting().date, ...DATE_FORMATS])].map((value) => ({
            value,
            label: nameOfDateFormat(value),
          }))}
        />
      </Field>
      <Field label={t("fieldSettingPanel.datetime.timeFormat", "时间格式")}>
        <Select
          value={now.time}
          onValueChange={(time) => onChange({ ...now, time })}
          options={TIME_FORMATS.map((value) => ({
            value,
            label: value === "None" ? t("fieldSettingPanel.datetime.noTime", "不显示时间") : value,
          }))}
        />
      </Field>
      {now.time !== "None" && (
        <Field label={t("fieldSettingPanel.datetime.timeZone", "时区")}>
          <Select
            value={now.timeZone}
            onValueChange={(timeZone) => onChange({ ...now, timeZone })}
            options={zones.map((value) => ({ value, label: value }))}
          />
        </Field>
      )}
    </>
  );
}
