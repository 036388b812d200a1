/*
 * Checks which scope takeToChat answers: a conversation keeps what is added, and other scopes lead
 * to the draft task of the selected workspace.
 */
import { beforeEach, expect, test } from "vitest";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { type SpaceRecord, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { takeToChat } from "./takeToChat.ts";

const TASK = "conversation:draft:w1";

beforeEach(() => {
  const workspace = { id: "w1", type: "workspace", name: "Shop" } as SpaceRecord;
  useSpaceStore.setState({ spaces: [workspace], selectedSpace: workspace });
  useSpaceContextTabsStore.setState({ scopes: {} });
});

test.each([
  ["conversation:s1", "conversation:s1"],
  [TASK, TASK],
  ["im:c1", TASK],
  ["cloud-docs:o1", TASK],
  ["project:p1", TASK],
])("what is added from %s goes to a composer that is there: %s", (from, to) => {
  expect(takeToChat({ type: "kivdoc", id: "d1", title: "Report" }, from)).toBe(to);
  // A conversation gets no tab, since its own composer takes the thing; elsewhere the tab opens
  // beside the task.
  expect(tabScope(to).order).toEqual(from === to ? [] : ["kivdoc:d1"]);
});
