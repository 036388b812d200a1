/*
 * Mounts a small list with useRowKeys and drives it by focus and key events, checking where the
 * focus lands.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { LIST_ROW, useRowKeys } from "./rowKeys.ts";

function List() {
  // With no list handle, focusRow skips scrolling and just focuses; entry 2 is the row "Two", as
  // index 0 is the heading.
  const keys = useRowKeys({ listRef: { current: null }, count: 3, entry: 2 });
  return (
    <>
      <div role="group" {...keys}>
        <div data-index={0}>
          <button>Heading</button>
          <button>Sort</button>
        </div>
        {["One", "Two"].map((name, index) => (
          <div key={name} data-index={index + 1}>
            <button {...LIST_ROW}>{name}</button>
          </div>
        ))}
      </div>
      <button>Elsewhere</button>
    </>
  );
}

/**
 * focusRow moves the focus in a frame callback, so that checks must wait for one.
 */
const nextFrame = () => act(() => new Promise((resolve) => requestAnimationFrame(resolve)));

test("the keyboard enters by the heading's buttons, goes on to the open task, and never jumps back", async () => {
  render(<List />);
  const list = screen.getByRole("group");
  const elsewhere = screen.getByText("Elsewhere");
  act(() => elsewhere.focus());
  act(() => list.focus());
  expect(document.activeElement).toBe(screen.getByText("Heading"));
  // True means that nobody prevented the default: "Sort" follows at index 0, not past entry 2, so
  // the browser moves on by itself.
  expect(fireEvent.keyDown(screen.getByText("Heading"), { key: "Tab" })).toBe(true);
  act(() => screen.getByText("Sort").focus());
  fireEvent.keyDown(screen.getByText("Sort"), { key: "Tab" });
  await nextFrame();
  expect(document.activeElement).toBe(screen.getByText("Two"));

  // before the row was drawn
  act(() => screen.getByText("Sort").focus());
  fireEvent.keyDown(screen.getByText("Sort"), { key: "Tab" });
  act(() => elsewhere.focus());
  await nextFrame();
  expect(document.activeElement).toBe(elsewhere);

  act(() => screen.getByText("Two").focus());
  // Index 0 holds no row button, so focusRow falls back to the first one drawn, "One".
  fireEvent.keyDown(screen.getByText("Two"), { key: "Home" });
  await nextFrame();
  expect(document.activeElement).toBe(screen.getByText("One"));
});
