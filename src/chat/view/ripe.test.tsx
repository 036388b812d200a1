/*
 * Checks that useRipe turns down a press made at once and accepts a later one, with a mocked clock
 * in place of waiting.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useRipe } from "./ripe.tsx";

test("a press in the first moment does nothing, and says so", () => {
  // Mocked before the render, so the card already starts at 0 and the later press comes at 600
  // milliseconds.
  const clock = vi.spyOn(performance, "now").mockReturnValue(0);
  const answer = vi.fn();
  function Card() {
    const { checkRipe, notice } = useRipe();
    return (
      <>
        {notice}
        <button onClick={() => checkRipe() && answer()}>Allow</button>
      </>
    );
  }
  render(<Card />);
  const press = () => fireEvent.click(screen.getByRole("button"));
  press();
  expect(answer).not.toHaveBeenCalled();
  expect(screen.queryByRole("status")).not.toBeNull();
  clock.mockReturnValue(600);
  press();
  expect(answer).toHaveBeenCalled();
  expect(screen.queryByRole("status")).toBeNull();
});
