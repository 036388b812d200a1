/*
 * Stores an installation, reads it under a given computer mark and checks whether its fingerprint
 * survives.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { createIdentity } from "./identity.ts";

// Only two known marks that differ make a copy; a missing one on either side keeps the
// fingerprint.
it.each([
  ["on the same computer", { machine: "a" }, "a", true],
  ["from a version that didn't look at the computer", {}, "a", true],
  ["where the computer doesn't say which it is", { machine: "a" }, undefined, true],
  ["on a computer that was set up from another one's files", { machine: "a" }, "b", false],
])("an installation keeps its fingerprint, but for a copy: %s", async (_name, stored, machine, isSame) => {
  const file = join(mkdtempSync(join(tmpdir(), "norvane-identity-")), "installation.json");
  writeFileSync(file, JSON.stringify({ fingerprint: "first", ...stored }));
  // A new identity for each read, as one that has answered keeps its answer and wouldn't look at
  // the file again.
  const read = async () => (await createIdentity(file, async () => machine)()).fingerprint;
  const fingerprint = await read();
  expect(fingerprint === "first").toBe(isSame);
  // and stays it
  expect(await read()).toBe(fingerprint);
});
