/*
 * Turns a tool's result envelope into one short line. A summary made for the tool is tried first;
 * where it gives nothing, the error, a list's length, plain success or the raw JSON follows, in
 * that order. Command output and raw text are shortened on the way.
 */
import i18n from "#src/services/i18n.ts";
import { isRecord, text } from "#src/bridge/values.ts";

const TEXT_LENGTH = 120;
const OUTPUT_LENGTH = 80;

type Data = Record<string, unknown>;

/** What a tool call came to, in one line; nothing when there is nothing to say. `output` is the tool's envelope. */
export function summarizeToolOutput(toolName: string, output: unknown): string {
  if (output === undefined || output === null) return "";
  if (!isRecord(output)) return cut(String(output), TEXT_LENGTH);
  // Data that is no record, such as a list, becomes an empty record, so the summaries below can
  // destructure it without a check.
  const data = isRecord(output.data) ? output.data : {};
  // This comes before the look at `success`, so a failed command can keep its exit reason and
  // output.
  const summary = SUMMARIES[toolName]?.(data);
  if (summary) return summary;
  if (output.success === false) return `✗ ${errorText(output) ?? i18n.t("chat:toolSummary.failed", "失败")}`;
  // The first array wins: the data itself, then its `rows`, then its `results`.
  const list = [output.data, data.rows, data.results].find(Array.isArray);
  if (list) return i18n.t("chat:card.result_count", "{{count}} 条结果", { count: list.length });
  return output.success === true
    ? `✓ ${i18n.t("chat:toolSummary.done", "成功")}`
    : cut(JSON.stringify(output), TEXT_LENGTH);
}

const SUMMARIES: Partial<Record<string, (data: Data) => string | undefined>> = {
  edit_file: ({ replacements: count }) =>
    typeof count === "number"
      ? `✓ ${i18n.t("chat:toolSummary.replaced", "替换了 {{count}} 处", { count })}`
      : undefined,
  // Splits at both kinds of slash, so "C:\w\a.ts" gives "a.ts" on every platform.
  write_file: ({ path }) => text(path) && `✓ ${String(path).split(/[\\/]/).at(-1)}`,
  glob_search: ({ total_files: count }) => {
    if (typeof count !== "number") return undefined;
    return count > 0
      ? i18n.t("chat:toolSummary.files", "找到 {{count}} 个文件", { count })
      : i18n.t("chat:toolSummary.noFiles", "无文件");
  },
  grep_search: ({ total_matches: count }) => {
    if (typeof count !== "number") return undefined;
    return count > 0
      ? i18n.t("chat:toolSummary.matches", "{{count}} 行匹配", { count })
      : i18n.t("chat:toolSummary.noMatches", "无匹配");
  },
  run_terminal_command: commandSummary,
  read_terminal: commandSummary,
};

function commandSummary({ status, exited_by, exit_code, stdout }: Data): string | undefined {
  // With neither field there is nothing to judge by, and the general fallbacks take over.
  if (status === undefined && exit_code === undefined) return undefined;
  // An exit code other than 0 counts as failure whatever the status says.
  const hasFailed =
    status === "failed" || exited_by === "exec_failure" || exited_by === "signal" || Boolean(exit_code);
  // A numeric code ends the command even without a status; otherwise it shows as still running.
  const isOver = hasFailed || status === "completed" || typeof exit_code === "number";
  const mark = hasFailed ? `✗ ${exitReason(exit_code)}` : isOver ? "✓" : "⏳";
  const printed = cut((text(stdout) ?? "").trim(), OUTPUT_LENGTH);
  return printed ? `${mark} ${printed}` : mark;
}

/** What shells mean by the number. */
export function exitReason(exitCode: unknown): string {
  if (exitCode === 126) return i18n.t("chat:card.failure_reason_not_executable", "命令不可执行");
  if (exitCode === 127) return i18n.t("chat:card.failure_reason_not_found", "找不到命令");
  if (exitCode === 130) return i18n.t("chat:card.failure_reason_interrupted", "命令已中断");
  return i18n.t("chat:card.failure_reason_generic", "命令执行失败");
}

function errorText({ error }: Data): string | undefined {
  return isRecord(error) ? text(error.message) : text(error);
}

/** By characters as people see them, so that none is cut in half. */
function cut(words: string, length: number): string {
  // A character takes at most two code units, so for 120 the first 242 units hold at least 121
  // characters: enough to see that the text is too long without splitting all of it. A pair halved
  // at the slice's end lies beyond the limit and is dropped.
  const characters = Array.from(words.slice(0, length * 2 + 2));
  return characters.length > length ? `${characters.slice(0, length).join("")}…` : words;
}
