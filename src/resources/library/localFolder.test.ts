/*
 * Checks that flat browser paths become a folder tree and that `countIn` sums all its levels.
 */
import { expect, it } from "vitest";
import { chosenFolder, countIn } from "./localFolder.ts";

const file = (path: string) =>
  Object.defineProperty(new File(["x"], path.split("/").at(-1)!), "webkitRelativePath", { value: path });

it("a chosen folder goes along with the folders in it, but not with what is hidden", () => {
  const paths = [
    ".work/old/deep/a.txt",
    ".work/b.txt",
    ".work/.git/config",
    ".work/.git/HEAD",
    ".work/old/.env",
  ];
  const folder = chosenFolder(paths.map(file))!;
  expect(folder).toMatchObject({
    name: ".work",
    files: [{ name: "b.txt" }],
    folders: [{ name: "old", files: [], folders: [{ name: "deep", files: [{ name: "a.txt" }] }] }],
  });
  // `.git` counts once despite its two files, and `.env` once inside `old`; `.work` is exempt as
  // the chosen folder.
  expect(countIn(folder)).toEqual({ files: 2, hidden: 2 });
  expect(chosenFolder([])).toBeUndefined();
});
