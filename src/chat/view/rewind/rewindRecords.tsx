/*
 * Lists the records that a rewind touches, next to the file groups and with the same rule: a
 * reason means a lock and an explanation, no reason a tick box. For records that go back, the
 * right side says that they move to the trash or sums up their changes. The ticks belong to the
 * caller, which is told of each press.
 */
import { Lock } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { LeftReason, RewindRecord } from "#protocol/agent/timeline.ts";
import { Checkbox } from "#src/ui/choice.tsx";

export interface RewindRecordsProps {
  records: readonly RewindRecord[];
  /**
   * The ids of unticked records. The dialog hands over the same set that holds unticked file
   * paths, so entries that match no record here are normal.
   */
  left: ReadonlySet<string>;
  onToggle: (id: string) => void;
}

/** Documents, tables and decks that agents have changed: those that go back, and those that stay and why. */
export function RewindRecords({ records, left, onToggle }: RewindRecordsProps) {
  const { t } = useTranslation("chat");
  if (records.length === 0) return null;
  const title = t("rewind.editResendResourcesTitle", "文档、表格等资源");
  return (
    <section aria-label={title}>
      <h3 className="mb-1 font-semibold">{title}</h3>
      <ul>
        {records.map(({ type, id, title: name, changes, isRemoved, reason, details }) => (
          <li key={`${type}:${id}`} className="flex min-h-7 items-center gap-2">
            {reason ? (
              <Lock size={14} aria-hidden className="mx-px text-faint" />
            ) : (
              <Checkbox
                aria-label={t("rewind.resourceToggle", "回退资源：{{name}}", { name })}
                checked={!left.has(id)}
                onCheckedChange={() => onToggle(id)}
              />
            )}
            <span className="min-w-0 flex-1 truncate" title={name}>
              {name || id.slice(0, 8)}
            </span>
            {reason ? (
              <span className="shrink-0 text-muted">{t(REASONS[reason])}</span>
            ) : isRemoved ? (
              <span className="shrink-0 text-danger">{t("rewind.goesToTrash", "会移到回收站")}</span>
            ) : (
              <span className="shrink-0 text-muted tabular-nums">
                {linesOf(details)
                  .map(([key, count]) => t(key, { count }))
                  .join(" · ") || t("rewind.changes", "{{count}} 处改动", { count: changes })}
              </span>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}

/** Why a record stays. Others may work on it, too: nobody is told that it was them. */
const REASONS = {
  changed_since: "chat:rewind.changedSince",
  changed_between: "chat:rewind.changedSince",
  not_kept: "chat:rewind.noVersionAvailable",
  not_allowed: "chat:rewind.noVersionAvailable",
  left_out: "chat:rewind.reason.left_out",
  place_taken: "chat:rewind.changedSince",
} as const satisfies Record<LeftReason, string>;

/** What the agent did to a table's rows. */
const ROWS = {
  records_inserted: "chat:rewind.kivdataInserted",
  records_updated: "chat:rewind.kivdataUpdated",
  records_deleted: "chat:rewind.kivdataDeleted",
} as const;

/**
 * Turns the details into pairs of text key and count, in the order of ROWS whatever the order in
 * details. With 2 deleted and 3 inserted, the result is inserted 3, then deleted 2. If nothing is
 * left, the joined text is empty and the row falls back to its total of changes.
 */
const linesOf = (details: RewindRecord["details"]) =>
  Object.entries(ROWS).flatMap(([name, key]) => {
    // Details may be absent and a value need not be a number, so the type is checked before
    // comparing. Zero is dropped, too, so no row reads as 0 changes.
    const count = details?.[name];
    return typeof count === "number" && count > 0 ? [[key, count] as const] : [];
  });
