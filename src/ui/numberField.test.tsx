import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { NumberField } from "./numberField.tsx";

test.each([
  ["120/3", 10, 40],
  ["+5", 10, 15],
  ["-5", 10, 5],
  ["-5", 10, -5, "as an answer"],
  ["-6", -5, -6],
  ["0.1+0.2", 10, 0.3],
  ["1,5*2", 10, 3],
  ["-1,000", 10, -990],
  ["999", 10, 400],
])("%s typed over %d gives %d %s", (typed, value, expected, asAnswer = "") => {
  const onChange = vi.fn();
  const isAnswer = asAnswer !== "";
  render(
    <NumberField aria-label="Width" value={value} max={400} takesChanges={!isAnswer} onChange={onChange} />,
  );
  const field = screen.getByLabelText("Width");
  fireEvent.change(field, { target: { value: typed } });
  fireEvent.keyDown(field, { key: "Enter" });
  fireEvent.blur(field);
  expect(onChange.mock.calls).toEqual([[expected]]);
});

test("what is no number changes nothing, and the field shows its value again", () => {
  const onChange = vi.fn();
  render(<NumberField aria-label="Width" value={10} onChange={onChange} />);
  const field = screen.getByLabelText<HTMLInputElement>("Width");
  fireEvent.change(field, { target: { value: "wide" } });
  fireEvent.blur(field);
  expect(field.value).toBe("10");
  fireEvent.keyDown(field, { key: "ArrowDown", shiftKey: true });
  expect(onChange.mock.calls).toEqual([[0]]);
});
