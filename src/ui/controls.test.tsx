/*
 * Checks what the form controls share: the name and error they take from the field around them,
 * and how they answer to keys. A table runs the same two checks over different controls, found by
 * role as assistive technology would find them. The remaining tests each take one control and
 * count the calls of its handlers, so that a call too many fails as surely as a missing one.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import type { ReactElement } from "react";
import { expect, test, vi } from "vitest";
import { Button } from "./button.tsx";
import { Checkbox, RadioGroup } from "./choice.tsx";
import { ComboboxSelect } from "./combobox.tsx";
import { DatePicker } from "./datePicker.tsx";
import { Field, Input, Textarea } from "./input.tsx";
import { SegmentedControl } from "./segmented.tsx";
import { Select } from "./select.tsx";

const nothing = () => {};
/**
 * The controls with a fixed set of options share this one; its value matches the single option, so
 * they start with Anna chosen.
 */
const CHOICE = { value: "a", onValueChange: nothing, options: [{ value: "a", label: "Anna" }] };

// Each row gives a function, so the control is created inside its own test, within the field.
test.each<[string, () => ReactElement]>([
  ["textbox", () => <Input />],
  ["textbox", () => <Textarea />],
  ["checkbox", () => <Checkbox />],
  ["radiogroup", () => <RadioGroup {...CHOICE} />],
  ["radiogroup", () => <SegmentedControl {...CHOICE} />],
  ["combobox", () => <Select {...CHOICE} />],
  ["combobox", () => <ComboboxSelect options={CHOICE.options} onSelect={nothing} />],
  ["button", () => <DatePicker onChange={nothing} />],
])("in a field, a %s has the field's name and says its error", (role, draw) => {
  render(
    <Field label="Owner" error="Choose somebody">
      {draw()}
    </Field>,
  );
  // The pattern is bound only at the start, so a control may add more to its name after the label.
  const element = screen.getByRole(role, { name: /^Owner/ });
  // The attribute holds ids separated by spaces, and other notes may stand beside the error.
  // Without the attribute the list is empty and the check fails.
  const notes = element.getAttribute("aria-describedby")?.split(" ") ?? [];
  expect(notes.map((id) => document.getElementById(id)?.textContent)).toContain("Choose somebody");
});

test("the calendar of a field with an error is not marked as wrong itself", async () => {
  const user = userEvent.setup();
  render(
    <Field label="Due" error="Choose a later day">
      <DatePicker onChange={nothing} />
    </Field>,
  );
  const field = screen.getByRole("button", { name: /^Due/ });
  await user.click(field);
  // This select belongs to the calendar that the press opened, while the error concerns the
  // button.
  const month = screen.getByRole("combobox", { name: "月份" });
  expect(month.getAttribute("aria-invalid")).toBeNull();
  // A calendar control that took over the field's id as well would make this two, and the label
  // could no longer point at one element.
  expect(document.querySelectorAll(`[id="${field.id}"]`)).toHaveLength(1);
});

// Either mark alone must be enough to hold the handlers back.
test.each([{ isComposing: true }, { keyCode: 229 }])(
  "keys of an input method (%j) send and cancel nothing",
  (ime) => {
    const [onEnter, onEscape] = [vi.fn(), vi.fn()];
    render(<Input onEnter={onEnter} onEscape={onEscape} />);
    for (const key of ["Enter", "Escape"]) fireEvent.keyDown(screen.getByRole("textbox"), { key, ...ime });
    expect([onEnter, onEscape].map((handler) => handler.mock.calls.length)).toEqual([0, 0]);
    // The same keys without the mark do call the handlers, once each, which shows that the zeros
    // above did not come from handlers that were never connected.
    for (const key of ["Enter", "Escape"]) fireEvent.keyDown(screen.getByRole("textbox"), { key });
    expect([onEnter, onEscape].map((handler) => handler.mock.calls.length)).toEqual([1, 1]);
  },
);

test("a form whose button is loading is not sent again, and the button keeps the focus", async () => {
  const user = userEvent.setup();
  const send = vi.fn((event: { preventDefault: () => void }) => event.preventDefault());
  const form = (loading: boolean) => (
    <form onSubmit={send}>
      <Button type="submit" loading={loading}>
        Save
      </Button>
    </form>
  );
  const { rerender } = render(form(false));
  await user.click(screen.getByRole("button"));
  // The click left the focus on the button, so Enter is pressed on it while it loads; a second
  // submit would raise the count to 2.
  rerender(form(true));
  await user.keyboard("{Enter}");
  expect(send).toHaveBeenCalledTimes(1);
  expect(document.activeElement).toBe(screen.getByRole("button"));
});

test("an empty text is a choice like any other", async () => {
  const user = userEvent.setup();
  const onValueChange = vi.fn();
  const options = [{ value: "", label: "Nobody" }, ...CHOICE.options];
  render(<Select aria-label="Owner" value="a" options={options} onValueChange={onValueChange} />);
  screen.getByRole("combobox").focus();
  await user.keyboard("{Enter}");
  await user.click(screen.getByRole("option", { name: "Nobody" }));
  expect(onValueChange).toHaveBeenCalledExactlyOnceWith("");
});

test("the arrow keys choose among segments", async () => {
  const user = userEvent.setup();
  const choose = vi.fn();
  const options = ["day", "week"].map((value) => ({ value, label: value }));
  render(<SegmentedControl aria-label="Span" value="day" onValueChange={choose} options={options} />);
  // Tab enters the group at the chosen segment, "day", so one step to the right is "week".
  await user.tab();
  await user.keyboard("{ArrowRight}");
  expect(choose).toHaveBeenCalledExactlyOnceWith("week");
});
