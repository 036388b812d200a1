/*
 * Checks the terminal stores and helpers together, with the real stores and a stubbed host bridge
 * whose kill calls are recorded. Most of the longer tests begin with openSplit, which gives one
 * tab with the root session "t" and a second pane beside it. They then act through the stores or
 * the split actions and look at sessions, layouts and kills, which have to agree. The later tests
 * cover pure functions for reading stored data, shortening paths and tidying text.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { runAllResetActions, runResetActions } from "#src/services/resets.ts";
import { splitKeys } from "#src/shell/splits.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { endWithTheirPlace } from "./sessions/endTerminals.ts";
import { shortenCwd } from "./pane/shortenCwd.ts";
import { tidySelection } from "./pane/useTerminalMenu.ts";
import { createTerminalSessionTab } from "./sessions/createTerminalSessionTab.ts";
import { killPtySessionTree } from "./sessions/killPtySessionTree.ts";
import { readSessions } from "./sessions/readSessions.ts";
import { spaceIdFromAgentSessionId } from "./sessions/sessionIds.ts";
import { useTerminalPaneStatusStore } from "./sessions/useTerminalPaneStatusStore.ts";
import { useTerminalSessionsStore } from "./sessions/useTerminalSessionsStore.ts";
import { closeTerminalPane, splitTerminalPane } from "./splits/terminalSplitActions.ts";
import { fixTerminalSplitLayout } from "./splits/terminalSplitLayout.ts";
import { MAX_TERMINAL_PANES, useTerminalSplitLayoutStore } from "./splits/useTerminalSplitLayoutStore.ts";

const SCOPE = "conversation:c";
const sessions = () => useTerminalSessionsStore.getState();
const layouts = () => useTerminalSplitLayoutStore.getState();
const kill = vi.fn(async (_id: string) => ({ success: true }));

beforeEach(() => {
  // setState merges, so this empties the data and leaves the actions of the store in place.
  useTerminalSessionsStore.setState({ sessionsBySpace: {} });
  useTerminalSplitLayoutStore.setState({ layouts: {} });
  kill.mockClear();
  // The three ids tell a real descendant from a mere likeness: "t-1" lies below "t", while "tx"
  // just begins with the same letter.
  vi.stubGlobal("Norvane", { pty: { kill, list: async () => ({ sessions: ["t", "t-1", "tx"] }) } });
});

function openSplit() {
  sessions().addSpaceSession(SCOPE, "t", "Terminal", "user", "/shop", "space");
  layouts().ensureLayout("t", SCOPE);
  return splitOff();
}

/**
 * Divides whichever pane is active. Since the new pane becomes active, repeated calls each divide
 * the one made before.
 */
const splitOff = (side: "right" | "left" = "right") =>
  splitTerminalPane({
    rootSessionId: "t",
    targetPaneId: layouts().getLayout("t")!.activePaneId,
    side,
    spaceId: SCOPE,
    defaultTitle: "Terminal",
    inheritFromSessionId: "t",
  });

test("a split begins in the same folder; without room nothing of it stays", () => {
  const paneId = openSplit();
  const layout = layouts().getLayout("t")!;
  expect(layout).toMatchObject({ activePaneId: paneId, layout: { sizes: [0.5, 0.5] } });
  const { sessionId } = layout.panes[paneId!]!;
  expect(sessions().getSessionEntry(sessionId)?.session).toMatchObject({
    cwd: "/shop",
    executionSpaceId: "space",
  });

  // Two panes exist, so four more splits succeed and the next one answers undefined, which ends
  // the loop. That refused split had filed a session already; the count of sessions below shows
  // that it was taken back.
  while (splitOff("left"));
  expect(layouts().getPaneCount("t")).toBe(MAX_TERMINAL_PANES);
  expect(sessions().getSessionsBySpace(SCOPE)).toHaveLength(MAX_TERMINAL_PANES);
});

test("terminals beside each other are told apart, and a name is free again once its tab has closed", () => {
  const scope = "desktop:names";
  const open = () => createTerminalSessionTab({ storageKey: scope });
  const [first, second] = [open(), open()];
  useSpaceContextTabsStore.getState().closeTab(scope, first.tabKey);
  // The second tab got the suffix while the first was open. After the first has closed, the next
  // tab takes the plain name again instead of counting on.
  expect([second.title, open().title]).toEqual([`${first.title} 2`, first.title]);
});

test("a pane closes once, with its shell, and the one that shows then has the keyboard", async () => {
  openSplit();
  splitOff("left");
  // Dividing the first pane to the left puts a newer pane in front of the oldest one. The first
  // pane in the tree is then no longer the first that was created, and the expectation below can
  // tell the two apart.
  layouts().setActivePane("t", splitKeys(layouts().getLayout("t")!.layout)[0]!);
  splitOff("left");
  const paneId = splitOff()!;
  const { sessionId } = layouts().getLayout("t")!.panes[paneId]!;
  layouts().toggleMaximize("t", paneId);
  const request = { rootSessionId: "t", paneId, sessionId, spaceId: SCOPE };
  // Both calls start before either has finished, so the second meets the id in the closing set and
  // returns.
  await Promise.all([closeTerminalPane(request), closeTerminalPane(request)]);
  expect(kill.mock.calls).toEqual([[sessionId]]);
  const { layout, activePaneId, maximizedPaneId } = layouts().getLayout("t")!;
  const [first] = splitKeys(layout);
  // The closed pane was both active and maximized, so both roles must pass to the same remaining
  // pane.
  expect([activePaneId, maximizedPaneId]).toEqual([first, first]);
  expect(sessions().getSessionEntry(sessionId)).toBeNull();
});

test("terminals follow a new task into its conversation, also without other tabs", () => {
  const draft = "conversation:draft:space";
  sessions().addSpaceSession(draft, "t");
  layouts().ensureLayout("t", draft);
  // No tab was opened in the draft scope, yet the move has to be announced, as the terminals and
  // layouts depend on it.
  useSpaceContextTabsStore.getState().rehomeScopeTabs(draft, SCOPE);
  expect(sessions().getSessionEntry("t")).toMatchObject({ key: SCOPE, session: { spaceId: SCOPE } });
  expect(layouts().getLayout("t")?.spaceId).toBe(SCOPE);
});

test("terminals end with their conversation and their workspace, agents' commands don't", async () => {
  endWithTheirPlace();
  openSplit();
  // This one lies in the scope that is cleared, so its entry must go, but its process must not be
  // killed.
  sessions().addSpaceSession(SCOPE, "agent-s-1", "", "agent");
  // Filed under another conversation, this terminal can be matched to the workspace just by its
  // execution space, "gone".
  sessions().addSpaceSession("conversation:other", "other", "", "user", "/", "gone");
  useSpaceContextTabsStore.getState().clearSpaceTabs(SCOPE);
  await runResetActions("spaceGone", "gone");
  expect([sessions().sessionsBySpace, layouts().layouts]).toEqual([{}, {}]);
  // The entries are gone at once, but the kills may come later, so they are waited for. The check
  // for the agent's session comes after that, when there are kills to look at.
  await vi.waitFor(() => expect(kill.mock.calls.flat()).toEqual(expect.arrayContaining(["t", "other"])));
  expect(kill.mock.calls.flat()).not.toContain("agent-s-1");
});

test("a sign-in that runs out costs nobody their terminals, and nobody else sees them", async () => {
  fillAccountsPort({ userId: () => "ann" });
  openSplit();
  // After this reset the terminals are hidden from another user and come back for the first: two
  // sessions and two panes, as openSplit made them.
  await runAllResetActions("token_refresh_failed");
  fillAccountsPort({ userId: () => "bob" });
  expect([sessions().sessionsBySpace, layouts().layouts]).toEqual([{}, {}]);
  fillAccountsPort({ userId: () => "ann" });
  expect(sessions().getSessionsBySpace(SCOPE)).toHaveLength(2);
  expect(layouts().getPaneCount("t")).toBe(2);

  // A deliberate logout does erase them: the same user signs in again and finds nothing.
  await runAllResetActions("logout");
  fillAccountsPort({ userId: () => null });
  fillAccountsPort({ userId: () => "ann" });
  expect(sessions().sessionsBySpace).toEqual({});
});

test("a session ends with those below it, and with no other", async () => {
  expect(await killPtySessionTree("t")).toBe(true);
  expect(kill.mock.calls).toEqual([["t"], ["t-1"]]);
});

test("stored sessions are read as far as they go", () => {
  const now = Date.now();
  // One bad entry must not cost the others. The number 7 becomes the id "7", projectId serves as
  // spaceId, and the missing closedAt is filled in; null and the text under b are dropped. The
  // long closed session goes too, but its scope c stays with an empty list.
  const read = readSessions({
    sessions: {
      a: [
        { id: "agent-s-1", createdAt: now },
        { id: 7, projectId: "p", status: "closed", createdAt: now },
        null,
      ],
      b: "nonsense",
      c: [{ id: "old", status: "closed", createdAt: 1 }],
    },
  });
  expect(read).toMatchObject({
    a: [
      { id: "agent-s-1", source: "agent", status: "active" },
      { id: "7", spaceId: "p", source: "user", closedAt: now },
    ],
    c: [],
  });
  expect(readSessions("nonsense")).toBeUndefined();
});

const PANES = { a: { sessionId: "t" }, b: { sessionId: "u" } };

test.each([
  ["a pane without a record", { layout: { children: [{ key: "a" }, { key: "x" }] }, panes: PANES }, ["a"]],
  ["a record without a pane", { layout: { key: "b" }, panes: PANES }, ["b"]],
  ["a pane without a session", { layout: { key: "a" }, panes: { a: {} } }, undefined],
  ["no panes", { layout: { key: "a" } }, undefined],
])("of a stored layout with %s stays what can be shown", (_what, stored, expected) => {
  // Neither id names a pane, so the active pane falls back to the first that remains and no pane
  // is maximized.
  const layout = fixTerminalSplitLayout({ activePaneId: "gone", maximizedPaneId: "gone", ...stored });
  expect(layout && Object.keys(layout.panes)).toEqual(expected);
  expect(layout?.activePaneId).toBe(expected?.[0]);
});

test("a tab shows that something runs before it shows that something has ended", () => {
  const { setStatus, getAggregatedStatus } = useTerminalPaneStatusStore.getState();
  setStatus("a", "exited", 1);
  // An id without a status counts for nothing, so the exited terminal decides.
  expect(getAggregatedStatus(["a", "unknown"])).toBe("exited");
  setStatus("b", "running");
  expect(getAggregatedStatus(["a", "b"])).toBe("running");
  expect(getAggregatedStatus([])).toBe("idle");
});

// The home folder becomes "~", and a closing slash is dropped. Up to two folders below it are
// shown in full; with three, as in code/shop/src, the last two remain behind the ellipsis.
test.each([
  ["/home/ann/code/shop/", "~/code/shop"],
  ["/home/ann/code/shop/src", "…/shop/src"],
  ["/home/ann", "~"],
  ["/usr/local/lib/node", "…/lib/node"],
  ["/usr", "/usr"],
  ["C:/Users/Ann/shop", "~/shop"],
])("%s is called %s", (path, expected) => {
  expect(shortenCwd(path)).toBe(expected);
});

test("the space of an agent's terminal is part of its name, and copied lines end where their text does", () => {
  // The space id is what lies between the "agent-" prefix and the last part, and it may contain
  // hyphens itself.
  expect(spaceIdFromAgentSessionId("agent-a1-b2-c3-0f0f")).toBe("a1-b2-c3");
  // Blanks at the end of a line go, while the indent of the last line and the kind of each line
  // break stay.
  expect(tidySelection("a  \r\nb \n  c")).toBe("a\r\nb\n  c");
});
