/*
 * Renders `Spoken` under fake timers and records each text written into its shadow root, then
 * checks that list after each new pair of `words` and `of`.
 */
import { act, render } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Spoken } from "./spoken.tsx";

/** What a screen reader is given to say, in order; the element's own contents are closed to the page. */
function listen(): string[] {
  const said: string[] = [];
  // Taken before the spy replaces it; calling the spied method from inside would recurse without
  // end.
  const attach = Element.prototype.attachShadow;
  vi.spyOn(Element.prototype, "attachShadow").mockImplementation(function (this: Element, how) {
    const root = attach.call(this, how);
    Object.defineProperty(root, "textContent", {
      set: (words: string) => {
        // The trim also drops the no-break space that `Spoken` appends.
        said.push(words.trim());
      },
    });
    return root;
  });
  return said;
}

test("says news once and takes it back, and the same words again when they are about something else", () => {
  vi.useFakeTimers();
  const said = listen();
  const { rerender } = render(<Spoken words="There before" />);
  expect(said).toEqual([]);
  rerender(<Spoken words="Done" of="first" />);
  rerender(<Spoken words="Done" of="first" />);
  expect(said).toEqual(["Done"]);
  rerender(<Spoken words="Done" of="second" />);
  expect(said).toEqual(["Done", "Done"]);
  // Rerendering cleared the first timer, so a single "" arrives.
  act(() => void vi.advanceTimersByTime(10_000));
  expect(said).toEqual(["Done", "Done", ""]);
  vi.useRealTimers();
});
