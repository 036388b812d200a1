/*
 * Renders the outline over a hand-built text and checks where a click on an entry scrolls to.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { DocOutlineNav } from "./docOutlineNav.tsx";

test("the outline leads to its heading, also behind a calendar that names its month", () => {
  const text = document.createElement("div");
  // The `h2` has a node view around it, so "Costs" must count as heading 1; were "March" counted,
  // the click would measure that instead. Rectangles not set here are zero, hence 500 - 0 + 0 - 24
  // = 476.
  text.innerHTML = "<h1>Plan</h1><div data-node-view-wrapper><h2>March</h2></div><h1>Costs</h1>";
  text.lastElementChild!.getBoundingClientRect = () => new DOMRect(0, 500, 100, 30);
  const scroller = document.createElement("div");
  const scrollTo = vi.fn<(to: ScrollToOptions) => void>();
  Object.assign(scroller, { scrollTo });
  const headings = ["Plan", "Costs"].map((words, headingIndex) => ({
    id: words,
    text: words,
    level: 1,
    headingIndex,
  }));
  render(
    <DocOutlineNav
      headings={headings}
      scrollContainerRef={{ current: scroller }}
      editorDomRef={{ current: text }}
    />,
  );
  fireEvent.click(screen.getByTitle("Costs"));
  expect(scrollTo).toHaveBeenCalledWith(expect.objectContaining({ top: 476 }));
});
