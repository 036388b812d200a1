/*
 * Checks the order of steps in joinLive without a document: an undo asked for while a field's
 * removal is unanswered must wait its turn.
 */
import { expect, test } from "vitest";
import type { TableServer } from "../server.ts";
import { joinLive } from "./joinLive.ts";

test("a step goes back once the server has answered what was done before it", async () => {
  const asked: string[] = [];
  const answering = Promise.withResolvers<never>();
  const requests: Partial<TableServer> = {
    removeField: (id) => {
      asked.push(`remove ${id}`);
      return answering.promise;
    },
    undo: async () => void asked.push("undo") as never,
  };
  const look = () => ({ fields: [], views: [], version: 1, mayWrite: true });
  const server = joinLive(requests as TableServer, { tableId: "t", look, onUnsent: () => undefined });
  const steps = [server.removeField("f"), server.undo()];
  // A timer lets all pending promise callbacks run first, so an undo that hadn't waited would
  // already be in `asked`.
  await new Promise((done) => setTimeout(done));
  expect(asked).toEqual(["remove f"]);
  answering.resolve(undefined as never);
  await Promise.all(steps);
  expect(asked).toEqual(["remove f", "undo"]);
});
