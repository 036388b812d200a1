import { useTranslation } from "react-i18next";
import { isRecord, strings, text } from "#src/bridge/values.ts";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { Button } from "#src/ui/button.tsx";
import { CodeBlock } from "#src/ui/code.tsx";
import { areFields, FieldsPreview } from "../approvals/tablePreview.tsx";
import { useKeptOpen } from "../kept.ts";
import { answerOf, firstSet } from "./answers.ts";
import { GenericToolCard } from "./genericToolCard.tsx";
import { MoreLines } from "./moreLines.tsx";
import { RecordFields } from "./dataView.tsx";
import { decodeRecordOp, decodeSqlResult, decodeUpdateByFilterResult, tableOf } from "./recordResults.ts";
import { ResultTable } from "./resultTable.tsx";

/** What a query has found, and the query. */
export function SqlResultView(props: ToolCardProps) {
  const { id, input, data } = props.call;
  const result = decodeSqlResult(answerOf(data));
  if (!result) return <GenericToolCard {...props} />;
  const sql = text(input["sql"]);
  return (
    <div className="flex flex-col gap-2">
      {sql && (
        <CodeBlock
          wrap
          title="SQL"
          language="sql"
          text={sql}
          className="[&_pre]:max-h-32 [&_pre]:overflow-y-auto"
        />
      )}
      <ResultTable id={id} result={result} />
    </div>
  );
}

/** Records that were created, changed or deleted, with the values that they were given, and a way there. */
export function RecordOpCard(props: ToolCardProps) {
  const { t } = useTranslation("chat");
  const { id, input, data } = props.call;
  const done = decodeRecordOp(answerOf(data));
  const isLinked = text(data["table_id"]) !== undefined && text(data["link"]) !== undefined;
  if (!done && !isLinked) return <GenericToolCard {...props} />;
  const given = firstSet(input["data"], input["records"]);
  const table = tableOf(given);
  const faults = strings(data["errors"]);
  const said = isLinked ? done?.message : (done?.message ?? done?.record_id);
  return (
    <div className="flex flex-col gap-1.5">
      {!table && areFields(input["fields"]) && (
        <div className="ml-6">
          <FieldsPreview fields={input["fields"]} />
        </div>
      )}
      {table && <ResultTable id={id} result={table} />}
      {isRecord(given) && <RecordFields record={given} />}
      {faults.length > 0 && (
        <p className="ml-6 [overflow-wrap:anywhere] whitespace-pre-wrap text-warning">{faults.join("\n")}</p>
      )}
      {said && <p className="ml-6 text-sm [overflow-wrap:anywhere] whitespace-pre-wrap text-faint">{said}</p>}
      {isLinked && (
        <Button
          variant="link"
          size="small"
          className="ml-4 self-start"
          onClick={() => void openResourceUrlInSpace(linkToRecords(props.call), props.tabScopeKey)}
        >
          {t("richContent.open", "打开")}
        </Button>
      )}
    </div>
  );
}

/** The link to the table, or into the one record that the call has left there. */
function linkToRecords({ name, data }: ToolCardProps["call"]): string {
  const [recordId, ...others] = strings(data["record_ids"]);
  const isOne = recordId !== undefined && others.length === 0 && !name.includes("delete");
  const record = isOne && { recordId, opened_at: String(Date.now()) };
  return serializeSelfFormat({
    type: "table",
    id: String(data["table_id"]),
    meta: { title: text(data["title"]) ?? "", ...record },
  });
}

/** Which records an update would change, or how many it has changed. */
export function UpdateByFilterView(props: ToolCardProps) {
  const { t } = useTranslation("chat");
  const update = decodeUpdateByFilterResult(answerOf(props.call.data));
  if (!update) return <GenericToolCard {...props} />;
  const { matched_total: total } = update;
  if (update.phase === "preflight") {
    const samples = tableOf(update.sample_records);
    return (
      <div className="flex flex-col gap-1.5">
        <p className="ml-6 text-muted">
          {t("filterUpdate.preview", "符合条件的记录：{{count}}。尚未更改。", { count: total })}
        </p>
        {samples && (
          <ResultTable
            id={props.call.id}
            result={{ ...samples, total_rows: Math.max(total, samples.total_rows) }}
          />
        )}
      </div>
    );
  }
  return (
    <div className="flex flex-col gap-1.5">
      <p className="ml-6 text-muted">
        {t("filterUpdate.done", "已更新的记录：{{updated}} / {{total}}", {
          updated: update.updated_count,
          total: Math.max(total, update.updated_count),
        })}
      </p>
      {update.drift_warning && (
        <p className="ml-6 text-warning">{t("filterUpdate.drifted", "预览之后，符合条件的记录有变化")}</p>
      )}
      {update.failures.size > 0 && <BulkUpdateErrorList id={props.call.id} failures={[...update.failures]} />}
    </div>
  );
}

/** How many failures show at first: beyond these, the reasons mostly repeat. */
const FIRST_FAILURES = 5;

function BulkUpdateErrorList({ id, failures }: { id: string; failures: [id: string, reason: string][] }) {
  const { t } = useTranslation("chat");
  const [isWhole, setWhole] = useKeptOpen(`failures:${id}`);
  const total = failures.length;
  return (
    <div className="overflow-hidden rounded-card border border-line bg-sunken">
      <p className="px-3 pt-2 text-danger">
        {t("filterUpdate.failed", "未能更新的记录：{{count}}", { count: total })}
      </p>
      <ul className="px-3 py-1 text-sm">
        {failures.slice(0, isWhole ? total : FIRST_FAILURES).map(([record, reason]) => (
          <li key={record} title={record} className="[overflow-wrap:anywhere]">
            <span className="font-mono">{record.length > 8 ? `${record.slice(0, 8)}…` : record}</span>{" "}
            <span className="text-muted">{reason}</span>
          </li>
        ))}
      </ul>
      {total > FIRST_FAILURES && (
        <MoreLines total={total} isWhole={isWhole} onToggle={() => setWhole(!isWhole)} />
      )}
    </div>
  );
}
