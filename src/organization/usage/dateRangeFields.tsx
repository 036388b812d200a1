/*
 * Draws two date pickers whose values live with the caller, and a warning when the range runs
 * backwards. Each picker reports just its own end through onChange, so the caller has to merge the
 * change into the range it holds.
 */
import { useTranslation } from "react-i18next";
import { DatePicker } from "#src/ui/datePicker.tsx";
import { Field } from "#src/ui/input.tsx";

interface DateRangeFieldsProps {
  start: string | null;
  /**
   * Compared with start as text, which puts dates in order as long as both are written year first
   * with padded digits: "2027-03-31" > "2027-03-01".
   */
  end: string | null;
  onChange: (change: { start: string | null } | { end: string | null }) => void;
}

/** The first and the last day of a list. */
export function DateRangeFields({ start, end, onChange }: DateRangeFieldsProps) {
  const { t } = useTranslation("settings");
  return (
    <>
      <Field label={t("usage.export.startDate")} className="w-32">
        <DatePicker disableTimePicker value={start} onChange={(next) => onChange({ start: next })} />
      </Field>
      <Field label={t("usage.export.endDate")} className="w-32">
        <DatePicker disableTimePicker value={end} onChange={(next) => onChange({ end: next })} />
      </Field>
      {/* below the row of filters */}
      {start && end && start > end && (
        <p role="status" className="order-last basis-full text-sm text-danger">
          {t("wallet.errors.dateRangeInvalid")}
        </p>
      )}
    </>
  );
}
