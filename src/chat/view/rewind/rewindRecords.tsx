import { useTranslation } from "react-i18next";
import type { RewindRecord } from "#protocol/agent/timeline.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Checkbox } from "#src/ui/choice.tsx";

export interface RewindRecordsProps {
  records: readonly RewindRecord[];
  left: ReadonlySet<string>;
  onToggle: (id: string) => void;
}

/** Documents, tables and decks that agents have changed. */
export function RewindRecords({ records, left, onToggle }: RewindRecordsProps) {
  const { t } = useTranslation("chat");
  if (records.length === 0) return null;
  const title = t("rewind.editResendResourcesTitle", "文档、表格等资源");
  return (
    <section aria-label={title}>
      <h3 className="mb-1 font-semibold">{title}</h3>
      <ul>
        {records.map(({ type, id, title: name, changes, reason, details }) => (
          <li key={`${type}:${id}`} className="flex min-h-7 items-center gap-2">
            <Checkbox
              aria-label={t("rewind.resourceToggle", "回退资源：{{name}}", { name })}
              disabled={Boolean(reason)}
              checked={!reason && !left.has(id)}
              onCheckedChange={() => onToggle(id)}
            />
            <span className="min-w-0 flex-1 truncate" title={name}>
              {name || id.slice(0, 8)}
            </span>
            {reason ? (
              <Badge tone="warning">{t("rewind.noVersionAvailable", "无版本可恢复")}</Badge>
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

/** What the agent did to a table's rows. */
const ROWS = {
  records_inserted: "chat:rewind.kivdataInserted",
  records_updated: "chat:rewind.kivdataUpdated",
  records_deleted: "chat:rewind.kivdataDeleted",
} as const;

const linesOf = (details: RewindRecord["details"]) =>
  Object.entries(ROWS).flatMap(([name, key]) => {
    const count = details?.[name];
    return typeof count === "number" && count > 0 ? [[key, count] as const] : [];
  });
