import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { createObjects } from "./objects.ts";

/** An upload that ends between the look into the folder and the look at its file. */
const ending = vi.hoisted(() => ({ path: "" }));
vi.mock("node:fs/promises", async (original) => {
  const fs = await original<typeof import("node:fs/promises")>();
  const stat = async (path: string) => {
    ending.path ||= path;
    if (path === ending.path) await fs.rm(path);
    return fs.stat(path);
  };
  return { ...fs, stat };
});

const folder = mkdtempSync(join(tmpdir(), "norvane-objects-"));
afterEach(() => rmSync(folder, { recursive: true }));

it("removes what broken uploads left, also while others end", async () => {
  const organization = join(folder, "organization");
  mkdirSync(organization);
  for (const name of ["a.part", "b.part", "c.part", "whole"]) {
    writeFileSync(join(organization, name), "half");
    utimesSync(join(organization, name), 0, 0);
  }
  createObjects(folder);
  await expect.poll(() => readdirSync(organization)).toEqual(["whole"]);
});
