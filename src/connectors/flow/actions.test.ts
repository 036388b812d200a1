/*
 * Tests that `openTo` adds to a connector's folders, using a fake host that remembers its reach.
 */
import { afterEach, expect, it } from "vitest";
import type { McpReach } from "#protocol/connectors/records.ts";
import { openTo } from "./actions.ts";

// Keeps the fake host from reaching another test.
afterEach(() => delete window.Norvane);

it("a program that needs several folders keeps those that it has", async () => {
  let reach: McpReach | undefined;
  window.Norvane = {
    localMcp: {
      listConnections: async () => [{ id: "notes", reach }],
      setReach: async (_id: string, next: McpReach) => void (reach = next),
    },
  } as never;
  // The repeated "/programs" shows that duplicates are dropped and order is kept.
  for (const folder of ["/programs", "/notes", "/programs"]) await openTo("notes", folder);
  expect(reach).toEqual({ folders: ["/programs", "/notes"], ports: [] });
});
