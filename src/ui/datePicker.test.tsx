/*
 * Drives the date picker as a person would, by mouse and keyboard, and checks what it reports,
 * what the field shows and whether the calendar is open. Owner plays the parent: it keeps the
 * value and notes each reported change in `changes`, which is emptied before each test. Comparing
 * that whole list also catches reports that come too early or twice. The language is set to
 * English first, since buttons are found by their English names.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CalendarMonth, DatePicker, type DatePickerProps } from "./datePicker.tsx";
import { dayInFigures, getDatePickerLocale, type StoredDateFormatting } from "./dateFormats.ts";
import { setKitLanguage } from "./kitTexts.ts";

/**
 * In Cairo 26 April 2024 starts at 01:00, which the tests with a time rely on.
 */
const DAY = { date: "YYYY-MM-DD", time: "None", timeZone: "Africa/Cairo" };
const MOMENT = { ...DAY, time: "HH:mm" };

function Owner({
  initial,
  formatting,
  ...props
}: { initial: string | null; formatting: StoredDateFormatting } & Partial<DatePickerProps>) {
  const [value, setValue] = useState(initial);
  const onChange = (next: string | null) => {
    changes.push(next);
    setValue(next);
  };
  // The props come last, so a test can replace anything set before them.
  return <DatePicker value={value} onChange={onChange} options={{ formatting }} {...props} />;
}

let changes: (string | null)[] = [];

beforeEach(() => {
  changes = [];
  setKitLanguage("en-US");
});

afterEach(() => setKitLanguage("zh-CN"));

/**
 * The query throws unless exactly one button fits, so a lookup is a check as well.
 */
const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>("button", { name });
const field = () => screen.getByRole<HTMLInputElement>("textbox", { hidden: true }).value;
const toggle = "Open or close the calendar";

test("a day is written at once; left behind, another month is not shown again; clearing empties the field", async () => {
  const user = userEvent.setup();
  render(<Owner initial="2024-04-20" formatting={DAY} />);
  await user.click(button(toggle));
  await user.click(button("Next month"));
  await user.click(button(toggle));
  // Opened again, the calendar must be back in April: the grid for May starts on 28 April, so the
  // 26th could not be found there.
  await user.click(button(toggle));
  await user.click(button(/April 26, 2024/));
  expect([changes, field(), screen.queryByRole("grid")]).toEqual([["2024-04-26"], "2024-04-26", null]);

  await user.click(button(toggle));
  await user.click(button("Clear"));
  expect([changes.at(-1), field()]).toEqual([null, ""]);
  await user.click(button(toggle));
  // Neither a value nor a draft is left to clear.
  expect(button("Clear").disabled).toBe(true);
});

test("a day with a time is a draft until it is confirmed, by keyboard alone and over a midnight that never was", async () => {
  const user = userEvent.setup();
  render(<Owner initial={null} formatting={MOMENT} />);
  await user.tab();
  await user.keyboard("{Enter}");
  // Opening leaves the focus on the toggle, and without a chosen day there is nothing to confirm.
  expect([document.activeElement, button("OK").disabled]).toEqual([button(toggle), true]);
  expect(screen.getByRole<HTMLButtonElement>("combobox", { name: "Hour" }).disabled).toBe(true);
  // Closes the first calendar; otherwise the second one would bring another "OK" and the lookup
  // would fail.
  await user.keyboard("{Escape}");

  render(<Owner initial="2024-04-24T22:00:00.000Z" formatting={MOMENT} />);
  // Both pickers are on the page now, and the second is the one under test.
  const [, second] = screen.getAllByRole("button", { name: toggle });
  second!.focus();
  // 22:00Z on the 24th is midnight on the 25th in Cairo. The arrows go into the grid and on to the
  // 26th, and Enter makes it the draft.
  await user.keyboard("{Enter}{ArrowDown}{ArrowRight}{Enter}");
  expect(changes).toEqual([]);
  await user.click(button("OK"));
  // The 26th has no midnight there, so 00:00 is read with the offset from before the change,
  // +02:00, and shows as 01:00.
  expect(changes).toEqual(["2024-04-25T22:00:00.000Z"]);
});

test("choosing a year keeps the calendar open, and a time left alone keeps its moment", async () => {
  const user = userEvent.setup();
  // 02:30 comes twice that night in Berlin, and this is the second pass. Worked out again from the
  // clock it would become 00:30Z, so confirming an untouched time has to give back the stored
  // moment.
  const secondTime = "2024-10-27T01:30:00.000Z";
  render(<Owner initial={secondTime} formatting={{ ...MOMENT, timeZone: "Europe/Berlin" }} />);
  await user.click(button(toggle));
  screen.getByRole("combobox", { name: "Year" }).focus();
  await user.keyboard("{Enter}");
  await user.click(screen.getByRole("option", { name: "2020" }));
  // Another year only turns the pages; the draft stays in 2024, as the last check shows.
  expect(screen.getByRole("combobox", { name: "Year" }).textContent).toBe("2020");
  await user.click(button("OK"));
  expect(changes).toEqual([secondTime]);
});

test("where dates can be typed, each letter counts, and the field says the date in its own form afterwards", async () => {
  const user = userEvent.setup();
  // Stands in for a real reader: "26.4." becomes "2024-04-26", and anything else is no date,
  // including the unfinished "26.4".
  const readTyped = (text: string) => (/^\d+\.4\.$/.test(text) ? `2024-04-${text.split(".")[0]}` : undefined);
  render(<Owner initial="2024-04-20" formatting={DAY} readTyped={readTyped} />);
  await user.tab();
  // Tabbing into the field selects its text, so typing replaces it.
  await user.keyboard("26.4.");
  expect([changes.at(-1), field()]).toEqual(["2024-04-26", "26.4."]);
  await user.keyboard("{ArrowDown}{ArrowDown}{ArrowRight}{Enter}");
  // Choosing from the calendar ends the typing, so the field goes back to the form of its
  // settings.
  expect([changes.at(-1), field(), screen.queryByRole("grid")]).toEqual(["2024-04-27", "2024-04-27", null]);

  // whoever reads the form says what is wrong with it
  await user.clear(screen.getByRole("textbox"));
  await user.keyboard("soon{Tab}");
  // Text that can't be read is handed on as it stands and remains in the field.
  expect([changes.at(-1), field()]).toEqual(["soon", "soon"]);
  await user.clear(screen.getByRole("textbox"));
  // An emptied field reports null, not an empty text.
  expect(changes.at(-1)).toBe(null);
});

test("the calendar ends where its years do", () => {
  const shared = { onMonthChange: vi.fn(), onSelect: vi.fn(), locale: getDatePickerLocale("en-US") };
  // The middle of the month stays in that month whichever zone it is read in.
  const { rerender } = render(<CalendarMonth {...shared} month={new Date(1000, 0, 15)} />);
  expect([button("Previous month").disabled, button("Next month").disabled]).toEqual([true, false]);
  rerender(<CalendarMonth {...shared} month={new Date(9999, 11, 15)} />);
  expect([button("Previous month").disabled, button("Next month").disabled]).toEqual([false, true]);
});

test.each([
  ["en-US", "MM/DD/YYYY", "01/31/2027"],
  ["de-DE", "TT.MM.JJJJ", "31.01.2027"],
  ["fr-FR", "JJ/MM/AAAA", "31/01/2027"],
  ["zh-CN", "YYYY/MM/DD", "2027/01/31"],
])("a day that belongs to no table is written as %s does", (language, format, day) => {
  const locale = getDatePickerLocale(language);
  // Without a day the result is the pattern to type, with the letters of that language.
  expect([dayInFigures(locale), dayInFigures(locale, "2027-01-31")]).toEqual([format, day]);
});

test.each([
  ["presses elsewhere", true],
  ["closes the calendar", true],
  ["presses Escape", false],
])(
  "in a form, a time that isn't confirmed counts unless its person drops it: who %s",
  async (who, isTaken) => {
    const user = userEvent.setup();
    render(
      <>
        <Owner initial="2024-04-24T22:00:00.000Z" formatting={MOMENT} takesDraft />
        <button type="button">Save</button>
      </>,
    );
    await user.click(button(toggle));
    await user.click(button(/April 26, 2024/));
    // The chosen day is still only a draft; what follows decides whether it is reported.
    expect(changes).toEqual([]);
    // Escape drops the draft before the calendar closes, so closing finds nothing to report. The
    // toggle and a press outside close it with the draft in place.
    if (who === "presses Escape") await user.keyboard("{Escape}");
    else await user.click(button(who === "closes the calendar" ? toggle : "Save"));
    await vi.waitFor(() => expect(screen.queryByRole("grid")).toBe(null));
    expect(changes).toEqual(isTaken ? ["2024-04-25T22:00:00.000Z"] : []);
  },
);

test("opening and leaving a calendar changes nothing", async () => {
  const user = userEvent.setup();
  // A day stored in a field with a time would show up in `changes` if merely looking were taken
  // for a choice. Turning to another month makes no draft, so there is nothing to take on leaving.
  render(<Owner initial="2024-04-24" formatting={MOMENT} takesDraft />);
  await user.click(button(toggle));
  await user.click(button("Next month"));
  await user.click(document.body);
  expect([changes, screen.queryByRole("grid")]).toEqual([[], null]);
});
