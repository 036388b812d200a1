import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { isRecord, strings, text } from "#src/bridge/values.ts";
import type { ResultViewProps } from "#src/chat/runtime/resultViews.ts";
import { openStoredFile } from "#src/opening/storedFiles.ts";
import { openAgentMemory } from "#src/spaces/agentMemoryFocus.ts";
import { Badge } from "#src/ui/badge.tsx";
import { CodeBlock } from "#src/ui/code.tsx";
import { cx } from "#src/ui/className.ts";
import { ProgressBar, Spinner } from "#src/ui/progress.tsx";
import { formatDay } from "#src/ui/times.ts";
import { numberOf } from "../tools/answers.ts";
import type { CellType } from "../tools/dataCell.tsx";
import { RecordFields } from "../tools/dataView.tsx";
import { ResultListView } from "../tools/resultListView.tsx";
import { ResultTable } from "../tools/resultTable.tsx";
import { shownPage } from "#src/services/shownAddress.ts";
import type { Payload } from "./resultLink.ts";

/** What tools hand over as lists. Each finds its own fields in the payload. */
const VIEWS: Partial<Record<string, (props: ResultViewProps) => ReactNode>> = {
  table_preview: RichTablePreview,
  cli_output_table: CliOutputTable,
  cli_output_record: CliOutputRecord,
  search_results: SearchResultsList,
  memory_card: MemoryCardList,
  document_excerpt: DocumentExcerptCard,
};

export default function ListResult(props: ResultViewProps): ReactNode {
  const View = VIEWS[String(props.payload["kind"])];
  return View && <View {...props} />;
}

/** A look into a table, which may have many more rows. */
function RichTablePreview({ payload, ...rest }: ResultViewProps) {
  const { t } = useTranslation("chat");
  const { columns: cli_columns, rows: cli_rows, title, total_rows } = payload;
  const cli_command = text(title) ?? t("richContent.tablePreview", "表格预览");
  return <CliOutputTable payload={{ cli_columns, cli_rows, cli_command, total_rows }} {...rest} />;
}

function CliOutputTable({ payload, id }: ResultViewProps) {
  const columns = recordsIn(payload, "cli_columns");
  const rows = recordsIn(payload, "cli_rows");
  const { total_rows: total } = payload;
  const keys = columns.length > 0 ? columns.map(({ key }) => String(key)) : Object.keys(rows[0] ?? {});
  const result = {
    columns: columns.length > 0 ? columns.map(({ key, label }) => text(label) ?? String(key)) : keys,
    rows: rows.map((row) => keys.map((key) => row[key])),
    total_rows: typeof total === "number" ? total : rows.length,
  };
  const types = columns.map(({ type }) => TYPES[String(type)]);
  return <ResultTable id={id} result={result} title={text(payload["cli_command"])} types={types} />;
}

const TYPES: Partial<Record<string, CellType>> = {
  boolean: "boolean",
  number: "number",
  datetime: "datetime",
  id: "id",
};

function CliOutputRecord({ payload }: ResultViewProps) {
  const record = payload["cli_record"] ?? payload["cli_data"];
  return <RecordFields record={isRecord(record) ? record : {}} />;
}

function SearchResultsList({ payload, id, tabScopeKey }: ResultViewProps) {
  const { t } = useTranslation("chat");
  const hits = recordsIn(payload, "search_results").map(({ title, url, file_path: path, snippet, score }) => {
    const address = text(url);
    const place = address ? shownPage(address) : text(path);
    return {
      title: text(title) ?? place ?? t("richContent.searchResults.untitled", "（无标题）"),
      details: [title && place, typeof score === "number" && `${Math.round(score * 100)}%`]
        .filter(Boolean)
        .join(" · "),
      ...(text(snippet) && { snippet: text(snippet)! }),
      ...(address && { address }),
    };
  });
  return (
    <ResultListView id={id} hits={hits} total={numberOf(payload["total_count"])} tabScopeKey={tabScopeKey} />
  );
}

function MemoryCardList({ payload, id, tabScopeKey }: ResultViewProps) {
  const { t, i18n } = useTranslation("chat");
  const agentId = text(payload["agent_id"]) ?? "";
  const hits = recordsIn(payload, "memories").map(({ id: memoryId, content, created_at: time, tags }) => ({
    title: text(content) ?? t("richContent.memory.emptyContent", "（无内容）"),
    details: [...strings(tags).map((tag) => `#${tag}`), text(time) && formatDay(String(time), i18n.language)]
      .filter(Boolean)
      .join(" · "),
    ...((agentId || text(memoryId)) && {
      onPress: () => openAgentMemory({ agentId, memoryId: text(memoryId) ?? null }),
    }),
  }));
  return (
    <>
      <ResultListView
        id={id}
        hits={hits}
        total={numberOf(payload["total_count"])}
        tabScopeKey={tabScopeKey}
      />
      {payload["has_more"] === true && (
        <p className="mt-1 text-sm text-muted">
          {t(
            "richContent.memory.hasMore",
            "还有更多记忆未加载——再次调用 memory_search 并传 cursor 可获取后续。",
          )}
        </p>
      )}
    </>
  );
}

/** Words of a file, page by page, or how far reading them is. */
function DocumentExcerptCard({ payload, tabScopeKey }: ResultViewProps) {
  const { t } = useTranslation("chat");
  const fileId = text(payload["file_id"]);
  const name =
    text(payload["filename"])?.trim() || fileId || t("richContent.document.unknownFile", "（未知文件）");
  const { parse_status: status = "success", parsed_pages: read, total_pages: total } = payload;
  const pages = Map.groupBy(recordsIn(payload, "document_chunks"), ({ page, page_number }) =>
    Number(page ?? page_number ?? 0),
  );
  const words = [...pages]
    .toSorted(([one], [other]) => one - other)
    .flatMap(([, chunks]) => chunks.map(markdownOf))
    .join("\n\n");
  const notice = {
    parsing: t("richContent.document.parsing", "正在解析文档…"),
    pending: t("richContent.document.pending", "解析任务已排队，请稍后再试。"),
    partial: t("richContent.document.partial", "仅加载了部分内容，剩余分片需 Agent 继续读取。"),
    failed: t("richContent.document.status.failed", "失败"),
  }[String(status)];
  return (
    <CodeBlock
      wrap
      className={cx("[&_pre]:max-h-90 [&_pre]:overflow-y-auto", !words && notice && "[&_pre]:hidden")}
      title={
        <>
          {fileId ? (
            <button
              type="button"
              onClick={() => openStoredFile({ fileId, name }, tabScopeKey)}
              className="truncate font-semibold text-foreground hover:underline"
            >
              {name}
            </button>
          ) : (
            name
          )}
          {typeof total === "number" && total > 0 && (
            <Badge>
              {t("richContent.document.pageOf", "{{parsed}} / {{total}} 页", {
                parsed: Number(read ?? 0),
                total,
              })}
            </Badge>
          )}
        </>
      }
      text={words || t("richContent.document.empty", "未提取到内容")}
      language="markdown"
      footer={
        notice && (
          <div className="flex items-center gap-2 border-t border-line px-3 py-1 text-sm text-muted">
            {status === "parsing" && <Spinner size={14} />}
            <span className="shrink-0">{notice}</span>
            {status === "parsing" && typeof total === "number" && total > 0 && (
              <ProgressBar value={Number(read ?? 0)} max={total} />
            )}
          </div>
        )
      }
    />
  );
}

function markdownOf({ chunk_type: type, heading_level: level, content }: Payload): string {
  const words = text(content) ?? "";
  if (type !== "heading" || typeof level !== "number") return words;
  return `${"#".repeat(Math.min(6, Math.max(1, Math.trunc(level))))} ${words}`;
}

const recordsIn = (payload: Payload, field: string): Payload[] => {
  const list = payload[field];
  return Array.isArray(list) ? list.filter(isRecord) : [];
};
