/*
 * Checks the error signs through the rendered component: opening, switching and closing the
 * tooltip, retrying, and which cells get a sign at all. The cells are placed by the shared test
 * geometry, so the expected counts and pixels depend on its column widths and its frozen column.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { testGeometry } from "../input/testGrid.ts";
import { columnInSight } from "./boxInSight.ts";
import { ErrorIndicator, type PlacedCellError } from "./errorIndicator.tsx";

const { coordInstance } = testGeometry();
const errorAt = (column: number, row: number, more: Partial<PlacedCellError> = {}): PlacedCellError => ({
  cellItem: [column, row],
  errorMsg: `${column}, ${row}`,
  ...more,
});

function show(cellErrors: PlacedCellError[], scrollLeft = 0) {
  const scrollState = { scrollLeft, scrollTop: 0 };
  render(<ErrorIndicator cellErrors={cellErrors} coordInstance={coordInstance} scrollState={scrollState} />);
  return screen.queryAllByRole("button");
}

// A click fired here brings no pointerdown, so the first tooltip closes because only one can be
// open, not because of the listener for presses elsewhere. The second error has no retry, which
// leaves the copy button of its typed text as the only button.
test("each cell's sign shows what went wrong there, until something else is pressed", () => {
  const onRetry = vi.fn();
  const [first, second] = show([errorAt(1, 1, { onRetry }), errorAt(2, 1, { typed: "as typed" })]);
  fireEvent.click(first!);
  fireEvent.click(second!);
  expect(screen.getByRole("tooltip").textContent).toContain("2, 1as typed");
  expect(screen.getByRole("tooltip").querySelectorAll("button")).toHaveLength(1);
  fireEvent.click(second!);
  expect(screen.queryByRole("tooltip")).toBeNull();

  fireEvent.click(first!);
  fireEvent.pointerDown(document.body);
  expect(screen.queryByRole("tooltip")).toBeNull();
  fireEvent.click(first!);
  // The first error has neither typed text nor a way to dismiss it, so its first button is the
  // retry.
  fireEvent.click(screen.getByRole("tooltip").querySelector("button")!);
  expect(onRetry).toHaveBeenCalledOnce();
  expect(screen.queryByRole("tooltip")).toBeNull();
});

test("cells below the frozen columns and behind the edges have no sign", () => {
  // the second column ends 20 px beside the frozen one
  expect(show([errorAt(0, 1), errorAt(1, 1), errorAt(2, 1), errorAt(2, 15)], 130)).toHaveLength(2);
  // one that is half below them is marked where it shows
  expect(columnInSight(1, coordInstance, { scrollLeft: 100, scrollTop: 0 })).toEqual({ x: 214, width: 50 });
});
