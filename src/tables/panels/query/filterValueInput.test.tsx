/*
 * Renders the value input inside a small stateful parent and checks what it reports while people
 * type, search and leave. The parent feeds each reported value back, since much of the behaviour
 * under test depends on that round trip.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test, vi } from "vitest";
import type { TableField } from "#protocol/tables/model.ts";
import { FilterValueInput } from "./filterValueInput.tsx";

afterEach(() => void vi.useRealTimers());

/**
 * Shared by the tests and not reset between them, so they look only at the latest call.
 */
const latest = vi.fn();

function Condition({ field, start }: { field: Partial<TableField>; start: unknown }) {
  const [value, setValue] = useState(start);
  const change = (next: unknown) => {
    setValue(next);
    latest(next);
  };
  const rule = { id: "r", field_id: "f", operator: "equals", value };
  return (
    <FilterValueInput
      rule={rule}
      field={{ options: {}, ...field } as TableField}
      disabled={false}
      onChange={change}
    />
  );
}

test("whoever rests in the middle of a number goes on with it", () => {
  vi.useFakeTimers();
  render(<Condition field={{ field_type: "percent" }} start="" />);
  const box = screen.getByRole<HTMLInputElement>("textbox");
  const type = (letters: string) => {
    fireEvent.change(box, { target: { value: box.value + letters } });
    // A second is longer than the input's pause of 400 ms, so each piece of typing settles before
    // the next.
    act(() => void vi.advanceTimersByTime(1_000));
  };
  // 0.04 comes back as "4", yet the box has to keep "4.", or the following digits would make
  // "405".
  type("4.");
  expect(latest).toHaveBeenLastCalledWith(0.04);
  type("0");
  type("5");
  expect(latest).toHaveBeenLastCalledWith(0.0405);
  type("00");
  // Leaving ends the typing, and "4.0500" gives way to the stored number's own form.
  fireEvent.blur(box);
  expect(box.value).toBe("4.05");
});

test("choices are found by what they are called, and so is none of them", () => {
  const choices = [
    { value: "0b9d-one", label: "Open" },
    { value: "0b9d-two", label: "Busy" },
  ];
  render(<Condition field={{ field_type: "single_select", options: { choices } }} start="0b9d-one" />);
  fireEvent.click(screen.getByRole("button"));
  const find = (words: string) => {
    fireEvent.change(screen.getByRole("combobox"), { target: { value: words } });
    return screen.queryAllByRole("option").map(({ textContent }) => textContent);
  };
  // "b9" occurs only in the ids, so it finds nothing.
  expect([find("bu"), find("b9"), find("无")]).toEqual([["Busy"], [], ["无选项"]]);
  fireEvent.click(screen.getByRole("option"));
  expect(latest).toHaveBeenLastCalledWith("");
});

test("whoever closes the panel right after the last letter has typed all of it", () => {
  render(<Condition field={{ field_type: "text" }} start="" />);
  const field = screen.getByRole("textbox");
  fireEvent.change(field, { target: { value: "boat" } });
  // No timer is advanced here: the text can arrive only through the key itself.
  fireEvent.keyDown(field, { key: "Escape" });
  expect(latest).toHaveBeenLastCalledWith("boat");
});
