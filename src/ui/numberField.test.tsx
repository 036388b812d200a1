/*
 * Types into the two number fields and looks at what they report and what they go on showing.
 * `NumberField` calculates and keeps to its limits; `NumberAnswer` passes on what was typed.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { expect, test, vi } from "vitest";
import i18n from "#src/services/i18n.ts";
import { NumberAnswer, NumberField } from "./numberField.tsx";

// A leading sign changes the present value, so "-5" over 10 gives 5, but over a negative value it
// starts a new number: "-6" over -5 is -6. "999" ends at the maximum of 400.
test.each([
  ["120/3", 10, 40],
  ["+5", 10, 15],
  ["-5", 10, 5],
  ["-6", -5, -6],
  ["0.1+0.2", 10, 0.3],
  ["1,5*2", 10, 3],
  ["-1,000", 10, -990],
  ["999", 10, 400],
  ["1.5", 10, 1.5, "en-US"],
  ["0,5", 10, 0.5, "de-DE"],
  ["-1.000", 10, -990, "de-DE"],
  ["-1 000", 10, -990, "fr-FR"],
])("%s typed over %d gives %d %s", async (typed, value, expected, language = "en-US") => {
  await i18n.changeLanguage(language);
  const onChange = vi.fn();
  render(<NumberField aria-label="Width" value={value} max={400} onChange={onChange} />);
  const field = screen.getByLabelText("Width");
  fireEvent.change(field, { target: { value: typed } });
  fireEvent.keyDown(field, { key: "Enter" });
  // Enter has already committed, so the blur must not report a second time.
  fireEvent.blur(field);
  expect(onChange.mock.calls).toEqual([[expected]]);
});

test.each([
  ["1.250", 1250, "de-DE"],
  ["1,250", 1.25, "de-DE"],
  ["1,250", 1250, "en-US"],
  ["3", 3, "en-US"],
  ["-5", -5, "en-US"],
  ["2 or 3", "2 or 3", "en-US"],
  ["2-3", "2-3", "en-US"],
])("the answer %s is told as %j, and stays as it was typed (%s)", async (typed, told, language) => {
  await i18n.changeLanguage(language);
  // Keeps the value as a real form would: the field shows the typed text only while it reads as
  // the current value.
  function Form() {
    const [value, setValue] = useState<number | string | undefined>(10.5);
    return (
      <>
        <NumberAnswer aria-label="Width" min={5} value={value} onChange={setValue} />
        <output>{JSON.stringify(value)}</output>
      </>
    );
  }
  render(<Form />);
  const field = screen.getByLabelText<HTMLInputElement>("Width");
  expect(field.value).toBe(language === "de-DE" ? "10,5" : "10.5");
  fireEvent.change(field, { target: { value: typed } });
  fireEvent.blur(field);
  expect([field.value, screen.getByRole("status").textContent]).toEqual([typed, JSON.stringify(told)]);
});

test.each([
  ["30", true],
  ["", true],
  ["999", false],
  ["120/3", false],
])("Enter sends the form around %j: %s", async (typed, isSent) => {
  await i18n.changeLanguage("en-US");
  render(<NumberField aria-label="Width" value={10} max={400} onChange={vi.fn()} onClear={vi.fn()} />);
  fireEvent.change(screen.getByLabelText("Width"), { target: { value: typed } });
  // `fireEvent` returns false when the default was prevented: "999" turns into 400 and "120/3"
  // into 40, numbers not yet seen.
  expect(fireEvent.keyDown(screen.getByLabelText("Width"), { key: "Enter" })).toBe(isSent);
});

test("what is no number changes nothing, and the field shows its value again", () => {
  const onChange = vi.fn();
  render(<NumberField aria-label="Width" value={10} onChange={onChange} />);
  const field = screen.getByLabelText<HTMLInputElement>("Width");
  fireEvent.change(field, { target: { value: "wide" } });
  fireEvent.blur(field);
  expect(field.value).toBe("10");
  fireEvent.keyDown(field, { key: "ArrowDown", shiftKey: true });
  // The only call is the arrow's, 10 - 10 = 0; "wide" reported nothing.
  expect(onChange.mock.calls).toEqual([[0]]);
});
