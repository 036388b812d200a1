/*
 * Tests the date filter and the time lists through the roles and names that assistive technology
 * reads. For the filter, a small owner feeds each value back as a parent would and leaves the last
 * one in a variable that the tests share. The time lists are rendered directly, and what they send
 * is caught by the test itself. Most names are looked up in Chinese, so the test that switches the
 * kit to Korean has to switch it back.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { expect, test } from "vitest";
import { DateFilterPicker, type DateFilterValue } from "./dateFilterPicker.tsx";
import { setKitLanguage } from "./kitTexts.ts";
import { TimeSelect } from "./timeSelect.tsx";

/** The last value sent. */
let current: DateFilterValue;

/**
 * The picker shows what it is given, so a second step in a test needs the first one's result
 * handed back as `value`.
 */
function Owner({ initial }: { initial: DateFilterValue }) {
  const [value, setValue] = useState(initial);
  const onChange = (next: DateFilterValue) => {
    current = next;
    setValue(next);
  };
  return <DateFilterPicker value={value} onChange={onChange} />;
}

// Each row gives a name, the starting value, the option to choose and the whole value expected
// afterwards.
test.each<[string, DateFilterValue, string, DateFilterValue]>([
  [
    "a count stays with the other way of counting",
    { mode: "pastDays", timeZone: "Asia/Tokyo", numberOfDays: 30 },
    "未来 N 天",
    { mode: "nextDays", timeZone: "Asia/Tokyo", numberOfDays: 30 },
  ],
  [
    "a preset drops both days of a range",
    { mode: "dateRange", timeZone: "UTC", exactDate: "2024-03-01", exactDateEnd: "2024-03-02" },
    "今天",
    { mode: "today", timeZone: "UTC" },
  ],
  [
    "a count starts with a week",
    { mode: "exactDate", timeZone: "UTC", exactDate: "2024-03-01" },
    "过去 N 天",
    { mode: "pastDays", timeZone: "UTC", numberOfDays: 7 },
  ],
])("%s", async (_, initial, choice, expected) => {
  const user = userEvent.setup();
  render(<Owner initial={initial} />);
  screen.getByRole("combobox").focus();
  await user.keyboard("{Enter}");
  await user.click(screen.getByRole("option", { name: choice }));
  // `toEqual` treats a property that is undefined like a missing one, so a dropped day may be
  // either.
  expect(current).toEqual(expected);
});

test("the count stays within its limits without taking back what is being typed", async () => {
  const user = userEvent.setup();
  render(<Owner initial={{ mode: "pastDays", timeZone: "UTC", numberOfDays: 7 }} />);
  const field = screen.getByRole<HTMLInputElement>("spinbutton");
  await user.clear(field);
  // The emptied field sends the lowest count but stays empty. Were the 1 written into it, typing
  // 30 would give 130.
  expect(current.numberOfDays).toBe(1);
  await user.type(field, "30");
  expect(current.numberOfDays).toBe(30);
  for (const [typed, sent] of [
    ["0", 1],
    ["-3", 1],
    ["400", 365],
  ] as const) {
    // Sets the whole text in one change; typed key by key, "400" would first send 4 and 40.
    fireEvent.change(field, { target: { value: typed } });
    expect(current.numberOfDays).toBe(sent);
  }
  await user.tab();
  // On leaving, the field gives up the typed 400 for the 365 that was sent.
  expect(field.value).toBe("365");
});

// Changing one part keeps the others, seconds included. Parts that can't be read count as zero, so
// "25:xx" with minute 07 becomes "00:07".
test.each([
  ["09:05:10", true, "分", "30", "09:30:10"],
  ["09:05", false, "时", "10", "10:05"],
  ["25:xx", false, "分", "07", "00:07"],
])("%s with another part", async (value, showSeconds, part, choice, expected) => {
  const user = userEvent.setup();
  let changed = "";
  render(<TimeSelect value={value} showSeconds={showSeconds} onChange={(time) => (changed = time)} />);
  screen.getByRole("combobox", { name: part }).focus();
  await user.keyboard("{Enter}");
  await user.click(screen.getByRole("option", { name: choice }));
  expect(changed).toBe(expected);
});

test("the days of a range are read and chosen in the person's language, the last never before the first", async () => {
  const user = userEvent.setup();
  // The language belongs to the whole kit, so it is set before anything is rendered.
  setKitLanguage("ko-KR");
  render(<Owner initial={{ mode: "dateRange", timeZone: "UTC", exactDate: "2024-03-15" }} />);
  expect(screen.getByRole("button", { name: "시작일：2024. 3. 15." })).toBeTruthy();
  await user.click(screen.getByRole("button", { name: "종료일" }));
  const day = (name: RegExp) => screen.getByRole<HTMLButtonElement>("button", { name });
  // The first day itself stays open to choice, which allows a range of one day.
  expect([day(/3월 14일/).disabled, day(/3월 15일/).disabled]).toEqual([true, false]);
  await user.click(day(/3월 20일/));
  expect(current.exactDateEnd).toBe("2024-03-20");

  // The button's name now includes the chosen day, so only its beginning is matched.
  await user.click(screen.getByRole("button", { name: /^종료일/ }));
  // The keys reach the text box without a click on it. A day before the first is refused, and the
  // popover stays open for the next attempt.
  await user.keyboard("2024-03-14{Enter}");
  expect(current.exactDateEnd).toBe("2024-03-20");
  await user.clear(screen.getByRole("textbox"));
  await user.keyboard("2031-12-24{Enter}");
  // No text box left means that Enter has closed the popover.
  expect([current.exactDateEnd, screen.queryByRole("textbox")]).toEqual(["2031-12-24", null]);
  setKitLanguage("zh-CN");
});

test("a clock of 12 hours offers no others, and keeps the hour when the half of the day changes", async () => {
  const user = userEvent.setup();
  const sent: string[] = [];
  const { rerender } = render(<TimeSelect hour12 value="00:30" onChange={(time) => sent.push(time)} />);
  const open = async (name: string) => {
    screen.getByRole("combobox", { name }).focus();
    await user.keyboard("{Enter}");
  };
  await open("时");
  // The 12 comes first because it stands for the hour 0 of its half of the day.
  expect(screen.getAllByRole("option").map((option) => option.textContent)).toEqual([
    "12",
    "01",
    "02",
    "03",
    "04",
    "05",
    "06",
    "07",
    "08",
    "09",
    "10",
    "11",
  ]);
  await user.click(screen.getByRole("option", { name: "03" }));
  // Nothing feeds the sent times back, so the afternoon has to be passed in by hand.
  rerender(<TimeSelect hour12 value="15:30" onChange={(time) => sent.push(time)} />);
  await open("时");
  await user.click(screen.getByRole("option", { name: "12" }));
  await open("上午或下午");
  await user.click(screen.getByRole("option", { name: "AM" }));
  // The value was still 15:30 for the last two choices: 12 in the afternoon is 12:30, and AM turns
  // 15:30 into 03:30.
  expect(sent).toEqual(["03:30", "12:30", "03:30"]);
});
