/*
 * Checks the flat row list of the sidebar and the heading that stays above it while scrolling.
 * Each list case overrides parts of one shared input, and the resulting items are written as a
 * single line of short words, so an expected string shows order, grouping and folding together.
 * The heading cases use the unchanged input and depend on the row heights.
 */
import { expect, test } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import type { ExternalArchiveRef } from "#protocol/host/import.ts";
import {
  buildSessionListItems,
  headerAbove,
  placesOfHeaders,
  type SessionListInput,
  type SessionListItem,
} from "./listItems.ts";

/**
 * Sessions share one creation time and differ in the hour of their last message. The cast leaves
 * out the fields that the list doesn't need here.
 */
const session = (id: string, hour: number, is_pinned = false) =>
  ({
    id,
    is_pinned,
    last_message_at: `2027-01-01T${String(hour).padStart(2, "0")}:00:00Z`,
    created_at: "2027-01-01T00:00:00Z",
  }) as ChatSession;

/**
 * Shop was active at 9, Attic at 7 and Empty never, so sorting by activity keeps this order while
 * sorting by name changes it.
 */
const INPUT: SessionListInput = {
  spaces: [
    { id: "shop", name: "Shop" },
    { id: "attic", name: "Attic" },
    { id: "empty", name: "Empty" },
  ],
  sessionsBySpaceId: {
    shop: [session("s2", 9), session("s1", 8, true)],
    attic: [session("a1", 7)],
    empty: [],
  },
  hasMoreBySpaceId: { attic: true },
  archives: [],
  collapsed: [],
  sortMode: "activity",
  whole: [],
  wanted: [],
};
const fork = (id: string, hour: number, forked_from_id: string) => ({ ...session(id, hour), forked_from_id });
/**
 * An archive counts as waiting only as long as no session has been opened from it.
 */
const archive = (sourceSessionId: string, workspaceId: string, openedSessionIds: string[] = []) =>
  ({ source: "file", sourceSessionId, workspaceId, openedSessionIds }) as unknown as ExternalArchiveRef;
/**
 * From t1 at 20:00 down to t12 at 09:00, two more than the ten that a workspace shows at first.
 */
const many = Array.from({ length: 12 }, (_, index) => session(`t${index + 1}`, 20 - index));

/** The rows of the list, one word each, so that the whole of it can be read at a glance. */
function rows(changes: Partial<SessionListInput>): string {
  // ">" marks a fork, "+" a session whose forks are folded away, "@" an archive; a workspace shows
  // its count only when folded.
  const name = (item: SessionListItem) => {
    if (item.type === "session")
      return `${item.isFork ? ">" : ""}${item.session.id}${item.forkBranch?.isCollapsed ? "+" : ""}`;
    if (item.type === "space_header")
      return `[${item.space.name}${item.isCollapsed ? ` ${item.count}` : ""}]`;
    if (item.type === "archive") return `@${item.archive.sourceSessionId}`;
    return {
      pinned_header: "Pinned:",
      workspaces_header: "Workspaces:",
      load_more: "more",
      no_sessions: "none",
    }[item.type];
  };
  // A change replaces a whole field: with only "shop" under sessionsBySpaceId, the sessions of the
  // others are unknown rather than empty, and their "none" row disappears.
  return buildSessionListItems({ ...INPUT, ...changes })
    .map(name)
    .join(" ");
}

// In the fork case c leads by way of b to a, so both stand below a; d has an unknown parent, and
// x, y and z run in circles, so these four stay rows of their own. In the folded case a is the
// eleventh session and shows only because its fork b is wanted; c stays hidden.
test.each<[string, Partial<SessionListInput>, string]>([
  [
    "each session once, pinned ones above",
    {},
    "Pinned: s1 Workspaces: [Shop] s2 [Attic] a1 more [Empty] none",
  ],
  [
    "below the sessions what was brought over, until somebody goes on with it",
    {
      archives: [
        archive("x1", "shop"),
        archive("x2", "empty"),
        archive("x3", "shop", ["s2"]),
        archive("x4", "gone"),
      ],
    },
    "Pinned: s1 Workspaces: [Shop] s2 @x1 [Attic] a1 more [Empty] @x2",
  ],
  [
    "workspaces by name",
    { sortMode: "name" },
    "Pinned: s1 Workspaces: [Attic] a1 more [Empty] none [Shop] s2",
  ],
  [
    "folded groups with the number of their sessions",
    { collapsed: ["pinned", "shop", "attic"] },
    "Pinned: Workspaces: [Shop 1] [Attic 1] [Empty] none",
  ],
  [
    "the first tasks of a workspace, and any that is wanted",
    { sessionsBySpaceId: { shop: many }, hasMoreBySpaceId: {}, wanted: ["t12"] },
    "Workspaces: [Shop] t1 t2 t3 t4 t5 t6 t7 t8 t9 t10 t12 more [Attic] [Empty]",
  ],
  [
    "all tasks of a workspace where somebody asked for them",
    { sessionsBySpaceId: { shop: many }, hasMoreBySpaceId: {}, whole: ["shop"] },
    "Workspaces: [Shop] t1 t2 t3 t4 t5 t6 t7 t8 t9 t10 t11 t12 [Attic] [Empty]",
  ],
  [
    "forks, and forks of forks, below the first; those whose first one isn't there, by themselves",
    {
      sessionsBySpaceId: {
        shop: [fork("c", 9, "b"), fork("b", 8, "a"), fork("d", 7, "gone"), session("a", 6)],
        attic: [fork("x", 5, "y"), fork("y", 4, "x"), fork("z", 3, "z")],
      },
    },
    "Workspaces: [Shop] d a >c >b [Attic] x y z more [Empty]",
  ],
  [
    "folded forks only while they are wanted",
    {
      sessionsBySpaceId: { shop: [...many, session("a", 2), fork("c", 1, "a"), fork("b", 1, "a")] },
      hasMoreBySpaceId: {},
      collapsed: ["forks:a"],
      wanted: ["b"],
    },
    "Workspaces: [Shop] t1 t2 t3 t4 t5 t6 t7 t8 t9 t10 a+ >b more [Attic] [Empty]",
  ],
  ["all workspaces folded away", { collapsed: ["workspaces"] }, "Pinned: s1 Workspaces:"],
  [
    "nothing about workspaces whose sessions aren't known yet",
    { sessionsBySpaceId: {}, hasMoreBySpaceId: {} },
    "Workspaces: [Attic] [Empty] [Shop]",
  ],
])("the list shows %s", (_what, changes, expected) => {
  expect(rows(changes)).toBe(expected);
});

// Pinned: s1 Workspaces: [Shop] s2 [Attic] a1 more, of which the headings are 36 px high and the rows 28
test.each([
  ["nothing at the top", 0, undefined],
  ["nothing over pinned sessions", 50, undefined],
  ["nothing while the workspace's own row is whole", 100, undefined],
  ["the workspace whose row scrolls away", 101, "Shop"],
  ["the workspace of the rows below", 150, "Shop"],
  ["the next one once its row is reached", 157, "Attic"],
])("above the list stays %s", (_what, scrollTop, expected) => {
  // Tops are 0 for Pinned, 36 for s1, 64 for Workspaces, 100 for Shop, 128 for s2 and 156 for
  // Attic. A heading counts only once its top is strictly less than the scroll position, so 100
  // still gives nothing and 101 gives Shop.
  expect(headerAbove(placesOfHeaders(buildSessionListItems(INPUT)), scrollTop)?.space.name).toBe(expected);
});
