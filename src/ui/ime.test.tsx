import { fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { expect, test } from "vitest";
import "./ime.ts";

function Field({ isNumber }: { isNumber: boolean }) {
  const [text, setText] = useState("");
  return (
    <input
      inputMode={isNumber ? "numeric" : "text"}
      value={text}
      onChange={({ target }) => setText(target.value)}
    />
  );
}

test.each([
  [true, "12.5"],
  [false, "１２．５"],
])("figures from an input method in a field for numbers (%s) are %s", (isNumber, expected) => {
  render(<Field isNumber={isNumber} />);
  const field = screen.getByRole<HTMLInputElement>("textbox");
  fireEvent.input(field, { target: { value: "１２．５" } });
  fireEvent.compositionEnd(field);
  expect(field.value).toBe(expected);
});
