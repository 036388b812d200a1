/*
 * Checks the pure parts of the memory views: the Markdown export, the file name, the grouping of
 * the diary by day and the mood read from tags. Times are passed in, so no result hangs on the day
 * of the run.
 */
import { expect, it } from "vitest";
import type { MemoryRecord } from "#protocol/api/memory.ts";
import { groupDiaryByDay } from "./agentDiaryFeed.tsx";
import { emotionOf } from "./agentMemoryShared.tsx";
import { buildAgentMemoryMarkdown, memoryFileName } from "./exportMemory.ts";

const memo = (change: Partial<MemoryRecord>): MemoryRecord => ({
  id: "1",
  memory_type: "insight",
  content: "",
  importance: 0,
  tags: [],
  session_id: null,
  message_id: null,
  created_at: "",
  updated_at: "",
  ...change,
});

it("writes all notes into one document, by kind", () => {
  const memories = [
    memo({ content: "Two\nlines", importance: 9 }),
    memo({ memory_type: "about_you", content: "Ada" }),
    memo({ memory_type: "future" as never, content: "Unknown" }),
  ];
  // Comparing from the first "## " leaves out the head, which holds the time of export. The note
  // about the person comes first although it was given second, and the unknown kind is missing.
  const text = buildAgentMemoryMarkdown(memories, { agentName: "Ledger", organizationName: "" });
  expect(text.slice(text.indexOf("## ")).split("\n").filter(Boolean)).toEqual([
    "## 关于你（1）",
    "- Ada",
    "## 洞察（1）",
    "- Two lines ｜ 重要度 ★★★★★",
  ]);
});

it.each([
  ["账本 / Ledger", "账本_Ledger"],
  ["!?", "_"],
  ["", "agent"],
  ["x".repeat(60), "x".repeat(40)],
])("names the file of %j", (agentName, begin) => {
  // Noon in UTC is still 2 January anywhere from UTC-12 to just below UTC+12.
  expect(memoryFileName(agentName, new Date("2027-01-02T12:00:00Z"))).toBe(`${begin}-记忆-2027-01-02`);
});

it("shows a diary by the days of this computer", () => {
  const now = new Date(2027, 0, 2, 10);
  // Months count from 0, so 0 is January and 11 is December. The parts are local time: midnight
  // today and 23:00 the evening before are an hour apart, yet belong to two days.
  const at = (...time: [number, number, number, number]) =>
    memo({ created_at: new Date(...time).toISOString() });
  const days = groupDiaryByDay(
    [at(2027, 0, 2, 7), at(2027, 0, 2, 0), at(2027, 0, 1, 23), at(2026, 11, 30, 9)],
    now,
  );
  expect(days.map(({ label, entries }) => [label, entries.length])).toEqual([
    ["今天", 2],
    ["昨天", 1],
    ["12月30日周三", 1],
  ]);
});

// The last case names a method that plain objects inherit; it must fall back like an unknown mood
// and not find that method.
it.each([
  [["work", "emotion:happy:very"], "😊"],
  [["emotion:"], "📝"],
  [["emotion:toString"], "📝"],
])("reads the mood of %j", (tags, emoji) => expect(emotionOf(tags).emoji).toBe(emoji));
