/*
 * Tries reading, writing, listing and removing below a folder against a real temporary tree in
 * which links lead to a sibling folder, `outside`. Each test starts with a fresh `project/src/key`
 * holding "ours" and an `outside/key` holding "secret", so a step that went astray shows in the
 * content or the listing of `outside`. One test has a worker thread swap folders during the calls;
 * the others set up fixed links, pipes and sizes.
 */
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { afterEach, beforeEach, expect, test } from "vitest";
import { listInside, readInside, removeInside, writeInside } from "./inside.ts";

let place: string;
let root: string;
const at = (...path: string[]) => join(root, ...path);
const outside = (...path: string[]) => join(place, "outside", ...path);

beforeEach(() => {
  // The functions under test compare a folder's real path with the one asked for, so a temporary
  // folder that is itself reached through a link would be refused everywhere.
  place = realpathSync(mkdtempSync(join(tmpdir(), "norvane-inside-")));
  root = join(place, "project");
  mkdirSync(at("src"), { recursive: true });
  mkdirSync(outside());
  writeFileSync(outside("key"), "secret");
  writeFileSync(at("src", "key"), "ours");
});
afterEach(() => rmSync(place, { recursive: true }));

test("a program that keeps swapping a folder for a link leads nothing outside", async () => {
  // A thread of its own can swap the folder between two system calls of one operation. `SWAP` is
  // declared further down, which works because this callback runs after the whole module has been
  // evaluated.
  const swapper = new Worker(SWAP, { eval: true, workerData: { folder: at("src"), target: outside() } });
  // Without this wait the first rounds could run before the swapping has begun.
  await new Promise((resolve) => swapper.once("message", resolve));
  const outcomes = { done: 0, refused: 0 };
  // Either outcome is acceptable for a single call, as it depends on the moment it meets the
  // folder, so a rejection is counted instead of ending the test.
  const attempt = async (work: Promise<unknown>) =>
    work.then(
      () => (outcomes.done += 1),
      () => (outcomes.refused += 1),
    );
  for (let round = 0, end = Date.now() + 1_000; Date.now() < end; round += 1) {
    await attempt(writeInside(root, at("src", `new-${round}`), "x"));
    await attempt(readInside(root, at("src", "key")).then((found) => expect(String(found)).toBe("ours")));
    await attempt(removeInside(root, at("src", "key-of-nobody")));
  }
  await swapper.terminate();

  // Each round writes under a new name, so a write that followed the link would leave an entry
  // such as `new-3` here.
  expect(readdirSync(outside())).toEqual(["key"]);
  // Refusing every call would also keep `outside` unchanged; at least one has to succeed.
  expect(outcomes.done).toBeGreaterThan(0);
});

/** Moves the folder away and puts a link in its place, and back, until it is ended. */
const SWAP = `
  const { renameSync, rmSync, symlinkSync } = require("node:fs");
  const { parentPort, workerData: { folder, target } } = require("node:worker_threads");
  // a write may just have made the folder anew
  const attempt = (step) => { try { step(); } catch {} };
  parentPort.postMessage("begun");
  for (;;) {
    attempt(() => renameSync(folder, folder + ".away"));
    attempt(() => symlinkSync(target, folder));
    attempt(() => rmSync(folder, { recursive: true }));
    attempt(() => renameSync(folder + ".away", folder));
  }`;

test("links, pipes and huge files are refused at once", async () => {
  symlinkSync(outside(), at("link"));
  symlinkSync(outside("key"), at("linked-key"));
  // Nobody writes to this pipe, so an ordinary blocking open for reading would hang here instead
  // of failing.
  execFileSync("mkfifo", [at("pipe")]);
  writeFileSync(at("huge"), "");
  // This sets the length to 3 GiB without writing any content, far above the default limit of 50
  // MiB.
  truncateSync(at("huge"), 3 * 2 ** 30);
  const refused = [
    at("link", "key"),
    at("linked-key"),
    at("pipe"),
    at("huge"),
    at("src"),
    root,
    outside("key"),
    at("..", "outside", "key"),
    `${root}-other`,
  ];
  for (const path of refused) await expect(readInside(root, path), path).rejects.toThrow();
  await expect(writeInside(root, at("link", "new"), "x")).rejects.toThrow();
  await expect(writeInside(root, outside("key"), "x")).rejects.toThrow();
  await expect(removeInside(root, root)).rejects.toThrow();

  // Reading this link was refused above, but writing replaces the link itself: the new content
  // lies in the project and the former target keeps its own.
  await writeInside(root, at("linked-key"), "mine");
  expect([readFileSync(outside("key"), "utf8"), readFileSync(at("linked-key"), "utf8")]).toEqual([
    "secret",
    "mine",
  ]);
});

test("files keep their rights, new folders are made, and a removed tree takes no link's target along", async () => {
  // A newly created file would not get execute rights by default, so finding 0o750 afterwards
  // shows that the replacement took over the old file's mode.
  chmodSync(at("src", "key"), 0o750);
  await writeInside(root, at("src", "key"), "new");
  expect(statSync(at("src", "key")).mode & 0o777).toBe(0o750);

  await writeInside(root, at("src", "a", "b", "file"), "x");
  symlinkSync(outside(), at("src", "a", "link"));
  expect(
    (await listInside(root, at("src", "a"))).toSorted((one, other) => (one.name < other.name ? -1 : 1)),
  ).toEqual([
    { name: "b", kind: "folder" },
    { name: "link", kind: "link" },
  ]);
  // The tree now holds a link to `outside`; removal has to delete that link without descending
  // into it.
  await removeInside(root, at("src"));
  expect([existsSync(at("src")), existsSync(outside("key"))]).toEqual([false, true]);
});
