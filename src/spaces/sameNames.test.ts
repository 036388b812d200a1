/*
 * Checks which part of a path tells workspaces of one name apart.
 */
import { expect, test } from "vitest";
import { folderToTellApart } from "./sameNames.ts";

test.each([
  [
    ["/work/site", "/home/site"],
    ["work", "home"],
  ],
  [
    ["/own/Site", "/own/Site 2", "C:\\old\\Site"],
    ["Site", "Site 2", "old"],
  ],
  [["/work/site"], [undefined]],
])("workspaces of one name in %j are told apart by %j", (folders, told) => {
  const all = folders.map((working_dir, id) => ({ id: String(id), name: "Site", working_dir }));
  // Its path also has "work" in second place: if other names counted, the first row would give
  // "site" instead.
  const other = { id: "other", name: "Other", working_dir: "/work/other" };
  expect(all.map((one) => folderToTellApart(one, [...all, other]))).toEqual(told);
});
