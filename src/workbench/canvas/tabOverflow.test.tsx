/*
 * Runs the overflow menu against the real tab store: closes one tab by its button and one by the
 * Delete key, then chooses the last, checking order, active tab and focus.
 */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { tabScope, useSpaceContextTabsStore, useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import { TabOverflowMenu } from "./tabOverflow.tsx";

/**
 * Passes everything but the first tab as hidden, so the test needs no measured layout. Reading the
 * scope by its hook makes the list follow each closing.
 */
function Hidden() {
  const scope = useTabScope("s");
  return (
    <TooltipProvider>
      <TabOverflowMenu
        tabKeys={scope.order.slice(1)}
        scope={scope}
        context={{ spaceId: null, tabScopeKey: "s" }}
      />
    </TooltipProvider>
  );
}

test("tabs without room are closed one after the other in their list, and the one that shows stays", async () => {
  const tabs = useSpaceContextTabsStore.getState();
  for (const id of ["d", "c", "b", "a"]) tabs.openResourceTab("s", { type: "note", id, title: id });
  tabs.setTabOrder("s", ["note:a", "note:b", "note:c", "note:d"]);
  render(<Hidden />);
  fireEvent.keyDown(screen.getByRole("button"), { key: "Enter" });
  const row = (name: string) => screen.getByRole("menuitem", { name });
  // Sends the whole sequence of a press, because the row's button stops pointer events and click
  // one by one.
  const press = (element: Element) => {
    fireEvent.pointerDown(element);
    fireEvent.pointerUp(element);
    fireEvent.click(element);
  };
  // Found by selector, since the button is aria-hidden and a query by role would pass it over.
  press(row("b").querySelector("button")!);
  await waitFor(() => expect(tabScope("s").order).toEqual(["note:a", "note:c", "note:d"]));
  fireEvent.keyDown(row("c"), { key: "Delete" });
  await waitFor(() => expect(tabScope("s").order).toEqual(["note:a", "note:d"]));
  expect(tabScope("s").activeKey).toBe("note:a");
  press(row("d"));
  expect(tabScope("s").activeKey).toBe("note:d");
  // what is typed next belongs to the tab, not to the menu's button
  await waitFor(() => expect(screen.queryByRole("menu")).toBeNull());
  expect(document.activeElement).toBe(document.body);
});
