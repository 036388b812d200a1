/*
 * Mounts one section twice over the same stored state, to check that a collapse outlives the
 * component and that the add button leaves the body open.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { SectionPanel } from "./sectionPanel.tsx";

test("a section remembers that it was collapsed, and its buttons do not collapse it", () => {
  Element.prototype.scrollIntoView = vi.fn();
  const onAdd = vi.fn();
  // `onAdd` alone makes this section collapsible.
  const section = (
    <SectionPanel title="Layers" onAdd={onAdd}>
      body
    </SectionPanel>
  );
  const { unmount } = render(section);
  fireEvent.click(screen.getByRole("button", { name: "Add layers" }));
  expect(onAdd).toHaveBeenCalledOnce();
  expect(screen.getByText("body")).toBeTruthy();
  fireEvent.click(screen.getByRole("button", { name: "Layers" }));
  unmount();

  // A new mount has no React state left, so the collapse can only come from storage, under the
  // title.
  const { rerender } = render(section);
  expect(screen.queryByText("body")).toBeNull();
  // without a reason to collapse it is always open
  rerender(<SectionPanel title="Layers">body</SectionPanel>);
  expect(screen.getByText("body")).toBeTruthy();
});
