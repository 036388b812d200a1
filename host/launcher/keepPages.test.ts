/*
 * Checks with made-up builds that `keepPages` leaves earlier pages readable, reuses the folder of
 * an unchanged build and drops the oldest ones.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { BUILD_MARK } from "./buildPages.ts";
import { keepPages } from "./keepPages.ts";

test("a running Norvane keeps its pages when others are built", async () => {
  const root = mkdtempSync(join(tmpdir(), "norvane-pages-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  // `utimesSync` takes seconds, while the kept folders are named in milliseconds: time 2 becomes
  // "2000".
  const build = (time: number) => {
    rmSync(join(root, "dist"), { recursive: true, force: true });
    mkdirSync(join(root, "dist/assets"), { recursive: true });
    writeFileSync(join(root, `dist/assets/part-${time}.js`), `${time}`);
    writeFileSync(join(root, "dist", BUILD_MARK), "");
    utimesSync(join(root, "dist", BUILD_MARK), time, time);
  };

  build(1);
  const first = await keepPages(root);
  build(2);
  // `dist` has been deleted and built anew by now, but the kept folder has its own link to the old
  // file.
  expect(readFileSync(join(first, "assets/part-1.js"), "utf8")).toBe("1");
  const second = await keepPages(root);
  expect(readFileSync(join(second, "assets/part-2.js"), "utf8")).toBe("2");
  expect(await keepPages(root)).toBe(second);

  for (const time of [3, 4, 5, 6]) {
    build(time);
    await keepPages(root);
  }
  // Six builds were kept in turn and five may stay, so "1000" has gone.
  expect(readdirSync(join(root, ".cache/builds")).sort()).toEqual(["2000", "3000", "4000", "5000", "6000"]);
});
