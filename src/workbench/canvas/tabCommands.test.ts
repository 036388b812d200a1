/*
 * Checks how steps through the tabs wrap around, and who gets the keyboard when a tab loads
 * slowly. Both tests work on the real tabs store; the second adds a small page and fake timers.
 */
import { expect, test, vi } from "vitest";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { mayTakeFocus } from "#src/ui/focus.ts";
import { panelIdOf } from "./panes.tsx";
import { goIntoActiveTab, stepThroughTabs } from "./tabCommands.ts";

// With a home the keys are null, file:a, file:b: a step on from index 2 gives 3 % 3 = 0, the home.
// Without one, null counts as the first tab, so either step leads to file:b.
test.each([
  ["file:a", 1, false, "file:b"],
  ["file:b", 1, false, "file:a"],
  [null, 1, false, "file:b"],
  [null, -1, false, "file:b"],
  ["file:b", 1, true, null],
  ["file:a", -1, true, null],
  [null, -1, true, "file:b"],
] as const)(
  "from %s, a step of %i leads on, with a home (%s) among the tabs: %s",
  (from, step, hasHome, to) => {
    const tabs = useSpaceContextTabsStore.getState();
    for (const id of ["a", "b"]) tabs.openResourceTab("scope", { type: "file", id });
    tabs.setActiveKey("scope", from);
    stepThroughTabs("scope", step, hasHome);
    expect(tabScope("scope").activeKey).toBe(to);
  },
);

test.each([
  { meanwhile: "wait", field: "address" },
  { meanwhile: "go on writing", field: "composer" },
])(
  "who opens a tab that loads for long, and does $meanwhile, types into the $field",
  ({ meanwhile, field }) => {
    vi.useFakeTimers();
    Element.prototype.checkVisibility = () => true;
    document.body.innerHTML = `<textarea id="composer"></textarea><div id="${panelIdOf("scope", "browser:a")}"></div>`;
    const [composer, pane] = [...document.body.children] as [HTMLElement, HTMLElement];
    const press = (key: string) =>
      composer.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
    useSpaceContextTabsStore.getState().openResourceTab("scope", { type: "browser", id: "a" });
    composer.focus();
    vi.advanceTimersByTime(1_000);
    // Pressed before the waiting begins, so it must not count as going on with something else.
    press("Enter");
    goIntoActiveTab("scope");
    // Twelve looks, 250 ms apart, would be used up after about 3 s; an empty pane must not use
    // them up.
    vi.advanceTimersByTime(8_000);
    if (meanwhile !== "wait") press("a");
    pane.innerHTML = `<button>Back</button><input id="address">`;
    // Plays a pane that asks for the keyboard itself once it has loaded.
    if (mayTakeFocus()) pane.querySelector("input")!.focus();
    vi.advanceTimersByTime(8_000);
    expect(document.activeElement!.id).toBe(field);
    vi.useRealTimers();
  },
);
