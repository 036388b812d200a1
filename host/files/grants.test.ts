/*
 * A first instance stores one chosen file for each of two accounts, and a second one over the same
 * list then shows who can open what, before and after `keepFiles`.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { createGrants } from "./grants.ts";

it("a single file of an earlier run closes with its own person's tabs alone, and is open to nobody else", async () => {
  const base = mkdtempSync(join(tmpdir(), "norvane-grants-"));
  onTestFinished(() => rmSync(base, { recursive: true }));
  mkdirSync(join(base, "data"));
  const start = () =>
    createGrants({
      file: join(base, "data/folders.json"),
      agentFolders: join(base, "own"),
      ownData: join(base, "data"),
    });
  const people = ["ann", "bob"].map((accountId) => ({ accountId, organizationId: "org" }));
  const files = people.map(({ accountId }) => join(base, `${accountId}.txt`));
  const earlier = start();
  for (const [at, person] of people.entries()) {
    writeFileSync(files[at]!, "");
    await earlier.allowFile(person, files[at]!);
  }

  // The new instance has no files chosen in its own run, so what it opens comes from the stored
  // list, and `keepFiles` can close it.
  const grants = start();
  const open = async () => {
    const all = people.flatMap((person) => files.map((file) => grants.find(person, file)));
    return (await Promise.all(all)).map((place) => place !== null);
  };
  // The order is ann with ann.txt, ann with bob.txt, bob with ann.txt, bob with bob.txt.
  expect(await open()).toEqual([true, false, false, true]);
  await grants.keepFiles("ann", []);
  expect(await open()).toEqual([false, false, false, true]);
});
