import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { LIST_ROW, useRowKeys } from "./rowKeys.ts";

function List() {
  const keys = useRowKeys({ listRef: { current: null }, count: 2, entry: 1 });
  return (
    <>
      <div role="group" {...keys}>
        {["One", "Two"].map((name, index) => (
          <div key={name} data-index={index}>
            <button {...LIST_ROW}>{name}</button>
          </div>
        ))}
      </div>
      <button>Elsewhere</button>
    </>
  );
}

const nextFrame = () => act(() => new Promise((resolve) => requestAnimationFrame(resolve)));

test("the keyboard enters at the open task, unless it has gone on before that was drawn", async () => {
  render(<List />);
  const list = screen.getByRole("group");
  const elsewhere = screen.getByText("Elsewhere");
  act(() => list.focus());
  await nextFrame();
  expect(document.activeElement).toBe(screen.getByText("Two"));

  act(() => list.focus());
  act(() => elsewhere.focus());
  await nextFrame();
  expect(document.activeElement).toBe(elsewhere);

  act(() => screen.getByText("Two").focus());
  fireEvent.keyDown(screen.getByText("Two"), { key: "Home" });
  await nextFrame();
  expect(document.activeElement).toBe(screen.getByText("One"));
});
