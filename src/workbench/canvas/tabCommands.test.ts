import { expect, test } from "vitest";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { stepThroughTabs } from "./tabCommands.ts";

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
