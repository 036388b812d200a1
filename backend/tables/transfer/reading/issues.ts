import type { ImportIssue } from "#protocol/api/table.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { textIn } from "../../../core/failure.ts";
import type { FileProblem } from "./rows.ts";

const MOST_ISSUES = 1000;

const TEXTS = {
  formulas_without_result: {
    zh: "{count} 个公式没有保存计算结果，对应单元格将为空",
    en: "Formulas without a stored result: {count}. Their cells stay empty.",
  },
  errors_in_cells: {
    zh: "{count} 个单元格包含错误值（如 #N/A），将为空",
    en: "Cells with an error such as #N/A: {count}. They stay empty.",
  },
  quote_never_ends: {
    zh: "引号没有结束，其后的内容都被视为同一单元格",
    en: "A quotation mark never ends: all that follows is one cell.",
  },
  no_room: {
    zh: "{count} 列未导入：一个表格最多有 {limit} 个字段",
    en: "Columns left out: {count}. A table has at most {limit} fields.",
  },
  unknown: { zh: "找不到“{name}”", en: "There is no “{name}”" },
  ambiguous: { zh: "有多个“{name}”", en: "There are several “{name}”" },
  missing_key: {
    zh: "用于匹配的字段为空",
    en: "The field by which records are found again is empty",
  },
  duplicate_key: {
    zh: "“{name}”在文件或表格中出现多次",
    en: "“{name}” occurs more than once, in the file or in the table",
  },
  not_written: {
    zh: "{count} 行无法导入，未写入任何内容",
    en: "Rows that can’t be imported: {count}. Nothing was written.",
  },
  left_out: { zh: "{count} 行无法导入，已跳过", en: "Rows that couldn’t be imported: {count}" },
} as const;

export function issueText(
  code: keyof typeof TEXTS,
  language: string,
  values: Readonly<Record<string, string | number>> = {},
): string {
  return textIn(language, TEXTS[code]).replace(/\{(\w+)\}/g, (_, name: string) => String(values[name] ?? ""));
}

/** The first of what went wrong, and how many rows it concerns. */
export function createIssues() {
  const issues: ImportIssue[] = [];
  const rows = new Set<number>();
  return {
    add(issue: ImportIssue) {
      if (issue.row !== undefined) rows.add(issue.row);
      if (issues.length < MOST_ISSUES) issues.push(issue);
    },
    all: issues as readonly ImportIssue[],
    get rows() {
      return rows.size;
    },
    get isFull() {
      return issues.length >= MOST_ISSUES;
    },
  };
}

/** Nothing when all columns have found room. */
export const roomIssues = (count: number, language: string): ImportIssue[] =>
  count > 0
    ? [{ type: "file", message: issueText("no_room", language, { count, limit: TABLE_LIMITS.fields }) }]
    : [];

export const problemIssue = ({ code, row, count }: FileProblem, language: string): ImportIssue => ({
  type: "file",
  ...(row !== undefined && { row }),
  message: issueText(code, language, { count }),
});
