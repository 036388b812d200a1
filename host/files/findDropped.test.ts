import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { findDropped } from "./findDropped.ts";

test("a dropped folder is known by its name and what is in it, unless another is just like it", async () => {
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
  expect(await find("a.pdf")).toBeNull();
  expect(await find("c.pdf")).toBeNull();
  rmSync(home, { recursive: true });
});
