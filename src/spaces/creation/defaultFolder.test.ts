/*
 * Checks which numbered folder makeOwnFolder settles on, with a stubbed host and one workspace in
 * the store.
 */
import { expect, test, vi } from "vitest";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { useSpaceStore } from "../useSpaceStore.ts";
import { makeOwnFolder } from "./defaultFolder.ts";

test("a second workspace of the same name gets another folder, and none with what a deleted one has left", async () => {
  const other = { id: "w1", organization_id: "o1", type: "workspace", working_dir: "/own/Site" };
  useSpaceStore.setState({ spaces: [other as WorkspaceRecord] });
  vi.stubGlobal("Norvane", {
    fileSystem: {
      // Echoes the name into the path, so the result shows which attempt won.
      ensureDefaultAgentDir: async ({ spaceName }: { spaceName: string }) => ({
        success: true,
        path: `/own/${spaceName}`,
      }),
      pathExists: async (path: string) => ({ success: true, isEmpty: path !== "/own/Site 2" }),
    },
  });
  // "Site" is taken by w1 and "Site 2" is not empty, so the third attempt wins.
  expect(await makeOwnFolder("o1", "Site")).toBe("/own/Site 3");
  // The workspace of o1 does not count in o2.
  expect(await makeOwnFolder("o2", "Site")).toBe("/own/Site");
});
