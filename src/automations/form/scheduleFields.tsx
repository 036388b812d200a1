/*
 * Edits the schedule part of the automation form. The preset decides which further fields appear:
 * a time of day, an interval, a date or what happens after a missed run. A stored schedule that
 * the presets can't express appears as an extra "kept" choice until the person picks a preset. The
 * state stays with the parent, and edits go up through onChange.
 */
import { useTranslation } from "react-i18next";
import { systemTimeZone } from "#src/ui/dateFormats.ts";
import { DatePicker } from "#src/ui/datePicker.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";
import { SCHEDULE_PRESETS, type SchedulePreset, type TrackerFormState } from "./trackerForm.ts";
import { TrackerTimePicker } from "./trackerTimePicker.tsx";

interface ScheduleFieldsProps {
  form: TrackerFormState;
  onChange: (changes: Partial<TrackerFormState>) => void;
}

/** The fields for when an automation runs. What isn't touched stays as it is stored, also where these can't say it. */
export function ScheduleFields({ form, onChange }: ScheduleFieldsProps) {
  const { t } = useTranslation("kivtracker");
  const { preset, isForeign, keepsSchedule } = form;
  // Every edit here must go through this wrapper. Clearing keepsSchedule is what makes requestOf
  // send the schedule; an edit passed straight to onChange would be shown but not saved.
  const change = (changes: Partial<TrackerFormState>) => onChange({ ...changes, keepsSchedule: false });
  const isKept = isForeign && keepsSchedule;
  const timeLabel = t("createDialog.time", "时间");
  // Hourly runs have no field for a time: they start at minute 0.
  const hasTime = preset === "daily" || preset === "weekdays" || preset === "weekly";
  // The zone is named only when it differs from this computer's and bears on the schedule. An
  // interval or a single moment means the same everywhere, so those don't show it.
  const isElsewhere = (isKept || hasTime || preset === "hourly") && form.timeZone !== systemTimeZone();
  // An emptied interval field yields NaN, which is kept in the form and drawn as an empty field
  // again; problemIn then answers "intervalRequired".
  return (
    <>
      <div className="flex gap-4">
        <Field
          label={t("panel.columns.schedule", "执行时间")}
          // the times of its days count there, wherever the person is now
          aside={isElsewhere && form.timeZone}
          className="flex-1"
        >
          <Select<SchedulePreset | typeof KEPT>
            value={isKept ? KEPT : preset}
            onValueChange={(next) => next !== KEPT && change({ preset: next })}
            options={[
              ...(isForeign
                ? [{ value: KEPT as typeof KEPT, label: t("createDialog.keepSchedule", "保留现有计划") }]
                : []),
              ...SCHEDULE_PRESETS.map((value) => ({ value, label: t(`createDialog.preset.${value}`) })),
            ]}
          />
        </Field>
        {hasTime && !isKept && (
          <Field label={timeLabel}>
            <TrackerTimePicker
              label={timeLabel}
              value={form.atTime}
              onChange={(atTime) => change({ atTime })}
            />
          </Field>
        )}
      </div>
      {preset === "interval" && !isKept && (
        <Field label={t("createDialog.interval", "间隔（分钟）")}>
          <Input
            type="number"
            min={1}
            value={Number.isNaN(form.intervalMinutes) ? "" : form.intervalMinutes}
            onChange={({ target }) => change({ intervalMinutes: target.valueAsNumber })}
          />
        </Field>
      )}
      {preset === "at" && !isKept && (
        <Field label={t("createDialog.onceAt", "日期和时间")} required>
          <DatePicker
            value={form.onceAt || null}
            onChange={(onceAt) => change({ onceAt: onceAt ?? "" })}
            options={{ formatting: { time: "HH:mm" } }}
            takesDraft
          />
        </Field>
      )}
      {preset !== "manual" && preset !== "at" && !isKept && (
        <Field label={t("createDialog.catchup", "错过执行时间后")}>
          <Select
            value={form.catchupPolicy}
            onValueChange={(catchupPolicy) => change({ catchupPolicy })}
            options={[
              { value: "run_once", label: t("createDialog.catchupRunOnce", "补执行一次") },
              { value: "skip", label: t("createDialog.catchupSkip", "跳过，等下一次") },
            ]}
          />
        </Field>
      )}
    </>
  );
}

/**
 * Stands in the select beside the presets, so it must not equal one of them. It never reaches the
 * form state.
 */
const KEPT = "kept" as const;
