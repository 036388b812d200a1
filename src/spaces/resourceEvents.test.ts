/*
 * Follows a resource event from the gateway's envelope to its listeners. The parser is tested
 * alone, first for which scope takes which envelope, then for which fields survive. The last test
 * opens a test gateway with the user's and the space's subscriptions, and checks that the stores
 * have counted an event before the hook's callback runs.
 */
import { act, renderHook } from "@testing-library/react";
import { describe, expect, it, vi } from "vitest";
import type { GatewayMessage } from "#protocol/gateway.ts";
import { openTestWindow } from "#src/realtime/gateway/testWindow.ts";
import {
  followOwnResources,
  onResourceEvent,
  parseResourceStreamEvent,
  useResourceEventStream,
} from "./resourceEvents.ts";
import { useCollectionsStore } from "./useCollectionsStore.ts";
import { useContextItemsStore } from "./useContextItemsStore.ts";

const HERE = { scope: "space", spaceId: "s1", organizationId: "o1" } as const;
/**
 * This scope and the next keep the spaceId of HERE, but the parser compares it only in the space
 * scope; otherwise it just fills in for a missing space_id.
 */
const ORGANIZATION = { ...HERE, scope: "organization" } as const;
const USER = { ...HERE, scope: "user" } as const;

/**
 * Resource events of tables are dropped outside the user's topic, those of pages aren't; several
 * cases below differ only in this.
 */
const table = { type: "resource_updated", resource_type: "kivdata", resource_id: "r1", space_id: "s1" };
const page = { ...table, resource_type: "page" };
const move = { type: "items_moved", space_id: "s1" };
const envelope = (payload: object, type = "resource.events.changed") => ({ type, payload }) as GatewayMessage;

describe("what an envelope says to a scope", () => {
  it.each([
    ["another space", envelope({ ...page, space_id: "s2" }), HERE, undefined],
    ["no space", envelope({ ...page, space_id: undefined }), HERE, undefined],
    ["another organisation", envelope({ ...page, organization_id: "o2" }), ORGANIZATION, undefined],
    ["a move", envelope(move), HERE, "structural"],
    ["a move on the user's topic", envelope(move), USER, undefined],
    ["a move in the user's Drive", envelope({ ...move, space_id: "" }), USER, "structural"],
    ["a table, where its own screens tell", envelope(table), HERE, undefined],
    ["a table on the user's topic", envelope(table), USER, "resource"],
    ["a page", envelope(page), ORGANIZATION, "resource"],
    ["a resource without an id", envelope({ ...page, resource_id: 7 }), HERE, undefined],
    ["another kind of event", envelope({ ...page, type: "chat" }, "chat.message"), HERE, undefined],
    ["fields at the top", { ...page } as unknown as GatewayMessage, HERE, "resource"],
  ])("%s", (_name, message, scope, kind) => {
    // A message without a payload record is read as its own body, which is why "fields at the top"
    // still gives a resource.
    const event = parseResourceStreamEvent(message, scope);
    expect(event && Object.keys(event)[0]).toBe(kind);
  });
});

it("keeps the fields of the right kind and leaves out the others", () => {
  // The string "yes" is no boolean and the array no record, so both fields go; null is a valid
  // value for pinned_at and collection_id and stays.
  const details = { title: "Plan", is_pinned: "yes", pinned_at: null, metadata: [], collection_id: null };
  expect(parseResourceStreamEvent(envelope({ ...page, ...details }), HERE)).toEqual({
    resource: {
      type: "resource_updated",
      resource_type: "page",
      resource_id: "r1",
      space_id: "s1",
      organization_id: null,
      title: "Plan",
      pinned_at: null,
      collection_id: null,
    },
  });
  // A wrong collection_id drops the whole field, whereas in collection_ids only the entry 2 goes
  // and the others keep their order.
  const structure = { ...move, collection_id: 3, collection_ids: ["c1", 2, "c2"], organization_id: "o1" };
  expect(parseResourceStreamEvent(envelope(structure), HERE)).toEqual({
    structural: { type: "items_moved", space_id: "s1", organization_id: "o1", collection_ids: ["c1", "c2"] },
  });
});

it("tells of what happens in the space and to the user, and has counted it by then", async () => {
  const { server, close } = await openTestWindow();
  const settle = () => act(() => vi.advanceTimersByTimeAsync(0));
  const seen = new Array<unknown>();
  const made = vi.fn();
  // Events of the user's topic reach both the hook and the "kivdata" listener through one shared
  // set; those of the space's topic go to the hook alone.
  followOwnResources();
  onResourceEvent("kivdata", ({ run }) => made(run));
  const { result, unmount } = renderHook(() =>
    useResourceEventStream({
      spaceId: "s1",
      onAfterDispatch: () => {
        const { structureVersion, version, tableVersion } = useContextItemsStore.getState();
        seen.push([useCollectionsStore.getState().versions["s1"], structureVersion, version, tableVersion]);
      },
    }),
  );
  await settle();
  expect(result.current.status).toBe("connected");

  const run = { id: "run-1", session_id: "session-1" };
  server.event("resource.events.s1", "1-0", { payload: move });
  server.event("resource.events.user.user-1", "2-0", {
    payload: { ...table, type: "resource_created", run },
  });
  await vi.waitFor(() => expect(seen).toHaveLength(2));
  // The move raises the folders' version and structureVersion to 1; the table then raises version
  // and tableVersion and leaves the first two as they were.
  expect(seen).toEqual([
    [1, 1, 0, 0],
    [1, 1, 1, 1],
  ]);
  expect(made.mock.calls).toEqual([[run]]);
  unmount();
  await close();
});
