/*
 * Checks the one line shown for a tool's result: the wording of particular tools first, then the
 * general fallbacks for errors, lists, plain success and bare text.
 */
import { expect, test } from "vitest";
import { summarizeToolOutput } from "./toolSummary.ts";

/**
 * The envelope reports success even for a command that exits with 127; the cross in that row comes
 * from the exit code alone.
 */
const done = (data: unknown) => ({ success: true, data });

test.each<[string, unknown, string]>([
  ["edit_file", done({ path: "/w/a.ts", replacements: 2 }), "✓ 替换了 2 处"],
  ["write_file", done({ path: "C:\\w\\a.ts" }), "✓ a.ts"],
  ["glob_search", done({ files: [], total_files: 0 }), "无文件"],
  ["grep_search", done({ total_matches: 3 }), "3 行匹配"],
  ["run_terminal_command", done({ exit_code: 0, status: "completed", stdout: "ok\n" }), "✓ ok"],
  ["run_terminal_command", done({ exit_code: 127, stdout: "" }), "✗ 找不到命令"],
  ["run_terminal_command", done({ status: "running", backgrounded: true }), "⏳"],
  [
    "delete_file",
    { success: false, error: { message: "No such file", code: "resource_not_found" } },
    "✗ No such file",
  ],
  ["anything", done([1, 2]), "2 条结果"],
  ["anything", done({ path: "x" }), "✓ 成功"],
  ["anything", "😀".repeat(130), `${"😀".repeat(120)}…`],
  ["anything", undefined, ""],
])("%s: %j", (tool, output, summary) => {
  expect(summarizeToolOutput(tool, output)).toBe(summary);
});
