/*
 * Checks that an agent's `repeat` and `time` give way to one readable line, while the name stays
 * as it is.
 */
import { expect, test } from "vitest";
import { automationInWords } from "./automationInWords.ts";

// A `cron` of one's own stays beside its line, as the line alone doesn't tell when it runs.
test.each([
  [{ repeat: "mondays", time: "07:30" }, { 执行时间: "每周一 07:30 自动执行一次" }],
  [{ repeat: "daily" }, { 执行时间: "每天 09:00 自动执行一次" }],
  [
    { cron: "0 9 1 * *", repeat: "daily" },
    { cron: "0 9 1 * *", 执行时间: "按自定义计划自动执行" },
  ],
  [{}, { 执行时间: "需手动触发，不会自动跑" }],
])("an agent's automation of %o is told in words", (times, expected) => {
  const words = automationInWords({ name: "Prices", instructions: "Compare them", ...times });
  expect(words).toEqual({ name: "Prices", 指令: "Compare them", ...expected });
});
