/*
 * Builds a small home folder on disk and checks that a dropped folder or file is found only when
 * exactly one thing there fits.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { findDropped, findDroppedFile } from "./findDropped.ts";

test("what was dropped is known by what a browser tells of it, unless something else is just like it", async () => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), "norvane-home-")));
  const make = (path: string, ...files: string[]) => {
    mkdirSync(join(home, path), { recursive: true });
    for (const file of files) writeFileSync(join(home, path, file), "");
    return join(home, path);
  };
  const receipts = make("Documents/2026/receipts", "a.pdf", "b.pdf");
  make("Downloads/receipts", "a.pdf");
  const find = (...entries: string[]) => findDropped({ name: "receipts", entries }, [home]);
  expect(await find("a.pdf", "b.pdf")).toBe(receipts);
  // Both folders hold `a.pdf`, so neither is answered.
  expect(await find("a.pdf")).toBeNull();
  expect(await find("c.pdf")).toBeNull();

  const plan = join(make("Documents/plans", "plan.md"), "plan.md");
  // 1,700,000,000.25 seconds are the 1,700,000,000,250 milliseconds asked for below. The copy in
  // Downloads has the same name and size, and only its time rules it out.
  utimesSync(plan, 1_700_000_000, 1_700_000_000.25);
  make("Downloads/plans", "plan.md");
  const findFile = (size: number) =>
    findDroppedFile({ name: "plan.md", size, modifiedAt: 1_700_000_000_250 }, [home]);
  // Both files are empty, so a size of 1 fits neither.
  expect([await findFile(0), await findFile(1)]).toEqual([plan, null]);
  rmSync(home, { recursive: true });
});
