import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { describe, expect, it } from "vitest";
import { findBox } from "./box.ts";
import { type Hold, holds, holdOnMac } from "./lookingBox.ts";

/** Stands in for the one of macOS, with something missing or too much. */
const standIn =
  (change: (words: string[], place: string, own: string) => string[]): Hold =>
  ({ readable: [folder = ""], secrets, own }) => {
    const show = (kind: string, place: string) => [kind, place, place];
    const words = [
      ..."bwrap --unshare-all --dev /dev --proc /proc".split(" "),
      ...["/usr", "/bin", "/lib", "/lib64", "/etc", dirname(process.execPath)].flatMap((place) =>
        show("--ro-bind-try", place),
      ),
      ...show("--bind", own),
      ...show("--ro-bind", folder),
      ...secrets.flatMap((file) => ["--ro-bind", "/dev/null", file]),
    ];
    return [...change(words, dirname(folder), own), "--"];
  };

describe.skipIf((await findBox()) === null)("a box for commands that only look counts", () => {
  it.each<[string, boolean, Hold]>([
    ["if it holds and lets work", true, standIn((words) => words)],
    ["not without walls", false, () => ["env"]],
    [
      "not if it shows the home folder",
      false,
      standIn((words) => [...words, "--ro-bind-try", homedir(), homedir()]),
    ],
    [
      "not if the folder can be written",
      false,
      standIn((words, place) => [...words, "--bind", join(place, "folder"), join(place, "folder")]),
    ],
    ["not if it reaches servers", false, standIn((words) => [...words, "--share-net"])],
    ["not if no program starts", false, () => ["false"]],
    ["not where the system has none", false, holdOnMac],
  ])("%s: %s", async (_when, isHeld, hold) => {
    expect(await holds(hold).catch(() => false)).toBe(isHeld);
  });
});

it("names of folders can't add rules", () => {
  const box = { readable: ['/a") (allow network*) ("\\'], secrets: [], own: "/own", path: "" };
  expect(holdOnMac(box)[2]).toContain('(subpath "/a\\") (allow network*) (\\"\\\\")');
});
