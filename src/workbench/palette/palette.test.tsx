/*
 * Exercises the palette in two ways: as a rendered dialog, and through the plain functions behind
 * it for signs, commands, ages, marks and file names. The rendered tests put a spy in place of
 * `apiService.call`, open the palette through its store, type into the combobox and read the rows
 * back by their roles. The expected words are Chinese, so the texts are loaded before each test.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { beforeEach, expect, it, test, vi } from "vitest";
import type { UnifiedSearchResponse } from "#protocol/api/search.ts";
import { apiService } from "#src/services/api.ts";
import { loadAllTexts } from "#src/services/i18n.ts";
import { type AutomationDraft, registerAutomationCommands } from "#src/shell/automationCommands.ts";
import { registerShortcuts } from "#src/ui/shortcuts.ts";
import { bestOf } from "#src/code/findFiles.ts";
import { parseSearchCommand } from "./commands.ts";
import { formatSearchRelativeTime } from "./foundGroups.tsx";
import { HighlightedText } from "#src/ui/highlightedText.tsx";
import Palette from "./palette.tsx";
import { usePaletteStore } from "./paletteStore.ts";
import { detectSearchPicker } from "./picker.ts";

beforeEach(async () => {
  await loadAllTexts();
});

/**
 * `words` serves as the snippet and as the highlighted content alike, and may carry `<em>` marks
 * as an answer would.
 */
const hit = (id: string, title: string, words: string) => ({
  id,
  type: "message",
  title,
  snippet: words,
  highlight: { content: [words] },
  session_id: "s1",
  space_id: "w1",
});
/**
 * The cast lets a test give bare objects. The facets count every result as a message, whatever its
 * type.
 */
const found = (...results: object[]) =>
  ({
    results,
    facets: { message: results.length },
    degraded: false,
    unfinished: [],
  }) as unknown as UnifiedSearchResponse;

it("finds commands at once and messages a moment later, and never shows the answer to other words", async () => {
  // Each call stays pending and leaves its resolver here in the order of the calls, so the second
  // search can be answered before the first.
  const answers: ((response: UnifiedSearchResponse) => void)[] = [];
  const call = vi
    .spyOn(apiService, "call")
    .mockImplementation(() => new Promise((resolve) => answers.push(resolve as never)) as never);
  // Faked before anything is typed, so that the wait before a search passes only when the test
  // advances the clock.
  vi.useFakeTimers();
  const run = vi.fn();
  const end = registerShortcuts([{ id: "print", label: () => "打印报告", run }]);
  usePaletteStore.setState({ isOpen: true });
  render(<Palette />);
  const field = screen.getByRole("combobox");
  const type = (value: string) => fireEvent.change(field, { target: { value } });
  const titles = () => screen.queryAllByRole("option").map((option) => option.textContent);

  type("报");
  type("报告");
  // The clock hasn't moved yet and no answer has come, so this row can only stem from what the
  // window itself knows.
  expect(titles()).toEqual(["打印报告"]);
  await act(() => vi.advanceTimersByTimeAsync(120));
  // Two changes but one request: 报 gave way to 报告 before the wait was over.
  expect(call).toHaveBeenCalledTimes(1);
  type("报告 预算");
  await act(() => vi.advanceTimersByTimeAsync(120));
  // The later search is answered first. A row's text is title and snippet in one, without marks:
  // 任务 and 报告和预算 read as 任务报告和预算.
  await act(async () =>
    answers[1]!(found(hit("m2", "任务", "<em>报告</em>和<em>预算</em>"), hit("m3", "别的", "长文"))),
  );
  // The answer to 报告 comes last and must not replace the one to 报告 预算.
  await act(async () => answers[0]!(found(hit("m1", "旧的", "<em>报告</em>"))));
  expect(titles()).toEqual(["任务报告和预算", "别的长文"]);
  // what no longer holds goes at once
  type("报告 预算 任务");
  // No answer to the third search exists yet. The row m2 stays because title and snippet together
  // hold all three words; m3 holds none of them and goes.
  expect(titles()).toEqual(["任务报告和预算"]);

  type("打印");
  // This Enter only ends the composing of an input method, so it must neither pick nor close.
  fireEvent.keyDown(field, { key: "Enter", isComposing: true });
  expect(usePaletteStore.getState().isOpen).toBe(true);
  fireEvent.keyDown(field, { key: "Enter" });
  // A pick closes the palette first and does its work in an animation frame, which needs some time
  // to come.
  await act(() => vi.advanceTimersByTimeAsync(50));
  expect(run).toHaveBeenCalledOnce();
  expect(usePaletteStore.getState().isOpen).toBe(false);
  end();
  vi.useRealTimers();
});

it("lists the pages of the settings for whoever types that word", () => {
  vi.spyOn(apiService, "call").mockResolvedValue(found() as never);
  usePaletteStore.setState({ isOpen: true });
  render(<Palette />);
  fireEvent.change(screen.getByRole("combobox"), { target: { value: "设置" } });
  expect(screen.getAllByRole("option").length).toBeGreaterThan(1);
  // what stands on a page is found as well
  fireEvent.change(screen.getByRole("combobox"), { target: { value: "字体大小" } });
  // The row has to name the page on which the setting stands, not just the setting.
  expect(screen.getByRole("option", { name: /字体大小/ }).textContent).toContain("外观");
});

it("looks for a word behind a sign that names nothing to choose", async () => {
  const call = vi
    .spyOn(apiService, "call")
    .mockResolvedValue(found(hit("m1", "Crash <em>#42</em>", "")) as never);
  usePaletteStore.setState({ isOpen: true });
  render(<Palette />);
  const field = screen.getByRole("combobox");
  fireEvent.change(field, { target: { value: "crash #工作" } });
  // Looked up without waiting, so these rows don't depend on the mocked answer.
  expect(screen.getAllByRole("option")).not.toHaveLength(0);
  // a whole name and a blank choose it
  fireEvent.change(field, { target: { value: "crash #消息" } });
  // The blank needs a change of its own: the name is compared with the choices of the last render,
  // which were made for "crash #消息".
  fireEvent.change(field, { target: { value: "crash #消息 " } });
  expect(screen.getByRole("tab", { name: "消息" }).getAttribute("aria-selected")).toBe("true");
  // The sign begins at index 6, and everything from there on is cut; the blank before it stays.
  expect((field as HTMLInputElement).value).toBe("crash ");
  fireEvent.change(field, { target: { value: "crash #42" } });
  await screen.findByRole("option", { name: /#42/ });
  // No type is called 42, so the sign remains part of what is looked for.
  expect(call.mock.lastCall![1]).toMatchObject({ query: { q: "crash #42" } });

  // typed in one go, with Enter before there is an answer
  fireEvent.change(field, { target: { value: "crash #43" } });
  // There is no row to pick yet. The key is kept, and the first row is picked once the answer is
  // there.
  fireEvent.keyDown(field, { key: "Enter" });
  expect(usePaletteStore.getState().isOpen).toBe(true);
  await vi.waitFor(() => expect(usePaletteStore.getState().isOpen).toBe(false));
});

// The columns are the query, the picker, the words behind the sign and the index of the last word.
// A wide blank separates words too, so "in：产品" begins at 3; a sign within or at the end of a word,
// as in "mail@home c#", counts for nothing.
test.each([
  ["hello in:pro", "space", "pro", 6],
  ["in:", "space", "", 0],
  ["@", "agent", "", 0],
  ["a #", "type", "", 2],
  ["报告　in：产品", "space", "产品", 3],
  ["mail@home c#", null, "", -1],
])("reads the picker in %j", (query, picker, pickerQuery, prefixStart) => {
  expect(detectSearchPicker(query)).toEqual({ picker, pickerQuery, prefixStart });
});

// What is left out or unknown falls back to manual and 09:00, as "monthly" does. Unknown options
// are skipped with or without a value, and `--at` behind them still counts.
test.each([
  ['tracker new "Daily report" --schedule DAILY --at 08:30', "Daily report", "daily", "08:30"],
  ["task new Report --schedule monthly", "Report", "manual", "09:00"],
  ["task new", "", "manual", "09:00"],
  ["task new --schedule daily", "", "daily", "09:00"],
  ["tracker new Report --color red --at 07:00", "Report", "manual", "07:00"],
  ["tracker new Report --quiet --at 07:00", "Report", "manual", "07:00"],
])("reads %j as a new automation", (input, name, preset, atTime) => {
  expect(parseSearchCommand(input)).toEqual({ kind: "tracker_new", name, preset, atTime });
});

it("says which commands there are", () => {
  expect(parseSearchCommand("tracker list")).toEqual({ kind: "tracker_list" });
  expect(parseSearchCommand("tracker remove")).toMatchObject({
    kind: "unknown_command",
    hint: '支持的子命令: new "<名称>" [--schedule manual|hourly|daily|weekdays|weekly] [--at HH:MM] / list',
  });
  // The hint repeats the command in small letters.
  expect(parseSearchCommand("Foo")).toMatchObject({ hint: '命令 "foo" 暂不支持。' });
});

it("hands a typed automation over, once there are any", async () => {
  vi.spyOn(apiService, "call").mockResolvedValue(found() as never);
  const created = vi.fn<(draft: AutomationDraft) => void>();
  // The palette reads commands only while handlers are registered; before that the same words are
  // an ordinary search.
  registerAutomationCommands({ create: created, list: vi.fn(), open: vi.fn() });
  usePaletteStore.setState({ isOpen: true });
  render(<Palette />);
  const field = screen.getByRole("combobox");
  fireEvent.change(field, { target: { value: "tracker new 日报 --schedule daily" } });
  // The banner spells out the time that will be used, though no `--at` was typed.
  expect(screen.getByRole("status").textContent).toContain("创建自动化任务:「日报」每天, 09:00");
  fireEvent.keyDown(field, { key: "Enter" });
  await vi.waitFor(() =>
    expect(created).toHaveBeenCalledWith({ name: "日报", preset: "daily", atTime: "09:00" }),
  );
});

test("only the marks of a snippet are markup", () => {
  const { container } = render(<HighlightedText html="a<em>b</em><b>c</b>" />);
  // Any tag but `<em>` stays visible as plain characters instead of becoming an element.
  expect(container.textContent).toBe("ab<b>c</b>");
  expect(container.querySelector("mark")!.textContent).toBe("b");
});

const NOW = Date.parse("2027-03-01T12:00:00Z");
const [MINUTE, DAY] = [60_000, 86_400_000];
// Ages are rounded down: 59,900 ms are 59 seconds, and 90 minutes are one hour. 29 days are still
// counted, while 31 days before 1 March give the date, as does a time still to come.
test.each([
  [59_900, "59 秒前"],
  [90 * MINUTE, "1 小时前"],
  [29 * DAY, "29 天前"],
  [31 * DAY, "1月29日"],
  [-2 * DAY, "3月3日"],
])("tells an age of %d ms", (age, words) => {
  expect(formatSearchRelativeTime(new Date(NOW - age).toISOString(), NOW)).toBe(words);
});

it("finds files by their names, the shortest way first", () => {
  const files = ["price/readme.md", "src/old/price.js", "src/price.js", "src/unprice.js", "docs/Prices.md"];
  // "price/readme.md" is missing because only its folder matches. Names that begin with the word
  // come first, shorter paths before longer ones; "src/unprice.js" is shorter than
  // "src/old/price.js" but has the word inside its name, so it comes last.
  expect(bestOf(files, ["price"])).toEqual([
    "src/price.js",
    "docs/Prices.md",
    "src/old/price.js",
    "src/unprice.js",
  ]);
  // With several words, one may match a folder as long as the file's name has another.
  expect(bestOf(files, ["old", "price"])).toEqual(["src/old/price.js"]);
});
