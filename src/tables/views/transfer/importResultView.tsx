/*
 * Shows the outcome of an import and a list of issues grouped by kind, which the preview form uses
 * as well. A missing result leads to the error text alone; otherwise a notice sums up the counts
 * and the issues follow below it. Each group keeps for itself whether it is open and whether it
 * shows all its entries.
 */
import { ChevronDown, ChevronRight } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ImportIssue, ImportIssueType, ImportResult } from "#protocol/api/table.ts";
import { hasFailed } from "#src/tables/data/transfer.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";

/** What came of an import: how much was written, and each row that wasn't, with the reason. */
export function ImportResultView({ result, error }: { result: ImportResult | null; error: string }) {
  const { t } = useTranslation("import");
  // Null means that there is no result to count, so the error text is all there is to show.
  if (!result)
    return (
      <StatusNotice
        tone="danger"
        title={t("importProgress.description.error", "导入失败")}
        description={error}
      />
    );
  const { created_count: created, updated_count: updated, skipped_count: skipped, errors } = result;
  // A count of 0 becomes false and is filtered out. With 3 created, 0 updated and 2 skipped, only
  // the parts for 3 and 2 are joined.
  const parts = [
    created > 0 && t("importProgress.summary.created", "新建：{{count}}", { count: created }),
    updated > 0 && t("importProgress.summary.updated", "更新：{{count}}", { count: updated }),
    skipped > 0 && t("importProgress.summary.skipped", "跳过：{{count}}", { count: skipped }),
  ].filter(Boolean);
  // A result can exist and still count as failed, so that is asked first. Otherwise the total
  // leaves skipped rows out: 3 created, 1 updated and 2 skipped are 4 records, and a single error
  // turns the tone to a warning.
  return (
    <>
      {hasFailed(result) ? (
        <StatusNotice
          tone="danger"
          title={t("importProgress.description.noRecordsWritten", "没有写入任何记录")}
          description={result.error_summary}
        />
      ) : (
        <StatusNotice
          tone={errors.length > 0 ? "warning" : "success"}
          title={t("importProgress.summary.success", "已导入 {{total}} 条记录", { total: created + updated })}
          description={parts.join(" · ")}
        />
      )}
      <ImportIssues issues={errors} />
    </>
  );
}

/**
 * The most entries a group lists before somebody asks for all, which keeps a file with thousands
 * of bad rows from filling the page.
 */
const GROUP_CAP = 20;

/** What went wrong with an import, by its kind; each opens. */
export function ImportIssues({ issues }: { issues: readonly ImportIssue[] }) {
  // Groups stand in the order in which their kinds first occur, and entries keep their order
  // within a group.
  const groups = Map.groupBy(issues, ({ type }) => type);
  return (
    <div className="flex flex-col gap-1">
      {[...groups].map(([type, entries]) => (
        <IssueGroup key={type} type={type} issues={entries} />
      ))}
    </div>
  );
}

function IssueGroup({ type, issues }: { type: ImportIssueType; issues: readonly ImportIssue[] }) {
  const { t } = useTranslation("import");
  const [isOpen, setIsOpen] = useState(false);
  // Nothing sets this back, so a group that was closed and opened again still shows all.
  const [showsAll, setShowsAll] = useState(false);
  // The Record type demands a label for each kind, so a new ImportIssueType doesn't compile until
  // it has one.
  const labels: Record<ImportIssueType, string> = {
    invalid_value: t("importProgress.errors.types.invalid_value", "不符合字段要求的值"),
    unknown_name: t("importProgress.errors.types.unknown_name", "无法确定的人员或记录"),
    missing_key: t("importProgress.errors.types.missing_key", "缺少识别记录的值"),
    duplicate_key: t("importProgress.errors.types.duplicate_key", "识别记录的值重复"),
    file: t("importProgress.errors.types.file", "文件内容"),
    total: t("importProgress.errors.types.total", "合计行"),
    refused: t("importProgress.errors.types.refused", "表格未接受的记录"),
  };
  // 20 issues are shown without a button; of 21 the first 20 appear, and the button offers all 21.
  const shown = showsAll ? issues : issues.slice(0, GROUP_CAP);
  // One row can have several issues, so the key of an entry needs the index beside the row. Issues
  // without a row leave the row label out.
  return (
    <section>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className="flex h-8 w-full items-center gap-2 rounded-control px-1 text-left hover:bg-hover"
      >
        {isOpen ? <ChevronDown size={16} aria-hidden /> : <ChevronRight size={16} aria-hidden />}
        <span className="min-w-0 flex-1 truncate">{labels[type]}</span>
        <Badge>{issues.length}</Badge>
      </button>
      {isOpen && (
        <ul className="flex flex-col gap-1 py-1 pl-7 select-text">
          {shown.map(({ row, field_name: field, message }, index) => (
            <li key={`${row} ${index}`} className="break-words">
              {row !== undefined && (
                <span className="mr-2 text-muted">
                  {t("importProgress.errors.row", "第 {{row}} 行", { row })}
                </span>
              )}
              {field && <span className="mr-2 font-semibold">{field}</span>}
              {message}
            </li>
          ))}
          {shown.length < issues.length && (
            <li>
              <Button variant="quiet" onClick={() => setShowsAll(true)}>
                {t("importProgress.errors.showAll", "显示全部 {{count}} 条", { count: issues.length })}
              </Button>
            </li>
          )}
        </ul>
      )}
    </section>
  );
}
