/*
 * Keeps one workspace first on one device and then on another, with a reset between, and asks for
 * the folder on the first.
 */
import { expect, test } from "vitest";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { runResetActions } from "#src/services/resets.ts";
import { folderLeftOn, keepSpaces } from "./keptSpaces.ts";

test("a workspace that has gone elsewhere finds its folder here again, also after a sign-out", async () => {
  const at = (device_id: string, working_dir: string) =>
    [{ id: "work", device_id, working_dir, working_dir_type: "mixed" }] as WorkspaceRecord[];
  // Both lists use the same workspace id; only device and folder differ.
  keepSpaces("team", at("here", "/home/ann/Work"));
  await runResetActions("reset", "logout");
  keepSpaces("team", at("laptop", "/Users/ann/Work"));
  expect(folderLeftOn("here", "work")).toEqual({ path: "/home/ann/Work", type: "mixed" });
});
