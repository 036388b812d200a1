import { labelled } from "#src/services/phrases.ts";
import { cx } from "#src/ui/className.ts";
import type { ChangeSummary } from "./changeLog.ts";

interface ChangeSummaryChipProps {
  summary: ChangeSummary;
  /** Whether the summary stands on a card. */
  isCompact?: boolean;
}

/** What has become of one field, beside the record that the history shows. */
export function ChangeSummaryChip({ summary, isCompact = false }: ChangeSummaryChipProps) {
  const { fieldName, oldText, newText } = summary;
  const change = `${oldText} → ${newText}`;
  return (
    <span
      title={labelled(fieldName, change)}
      className={cx(
        "inline-block max-w-full truncate rounded-control bg-warning/12 text-warning",
        isCompact ? "px-1 text-xs" : "px-1.5 text-sm leading-5",
      )}
    >
      <span className="font-semibold">{fieldName}</span> {change}
    </span>
  );
}
