import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { isInside } from "../core/files.ts";
import { createSites } from "./sites.ts";

test("a site's key opens its folder to whoever opened it, without what is hidden or secret", async () => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), "norvane-sites-")));
  const folder = join(home, "work", "page");
  mkdirSync(join(folder, ".git"), { recursive: true });
  for (const name of ["a b.css", ".git/config", ".env", "server.key"]) writeFileSync(join(folder, name), "");
  writeFileSync(join(home, "work", "other.txt"), "");
  symlinkSync(join(home, "work", "other.txt"), join(folder, "link.txt"));
  let person = "ada";
  const opened = join(home, "work");
  const find = async ({ accountId }: { accountId: string | null }, named: string) => {
    const path = realpathSync(named);
    return accountId === "ada" && isInside(opened, path) ? { root: opened, path } : null;
  };
  const sites = createSites({ find }, async () => person);
  const ada = { accountId: "ada", organizationId: null };

  expect(await sites.open({ ...ada, accountId: "eve" }, folder)).toBeNull();
  const key = (await sites.open(ada, folder))!;
  expect(await sites.open(ada, folder)).toBe(key);
  expect(await sites.find(key, "a b.css")).toEqual({ root: folder, path: join(folder, "a b.css") });
  for (const path of [
    ".git/config",
    ".env",
    "server.key",
    "../other.txt",
    "link.txt",
    "x\\..\\..\\other.txt",
  ])
    expect(await sites.find(key, path), path).toBeNull();
  expect(await sites.find("guess", "a b.css")).toBeNull();
  person = "eve";
  expect(await sites.find(key, "a b.css")).toBeNull();
});
