/*
 * Runs real Vite builds in a temporary folder and checks what `areBuilt` says after a failed
 * build, a good one, a later change and a mark from the future. The steps build on each other, as
 * they share one page and one `dist` folder.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "vite";
import { expect, onTestFinished, test } from "vitest";
import { buildMark } from "../../scripts/vite/buildMark.ts";
import { areBuilt, BUILD_MARK } from "./buildPages.ts";

test("pages are built once they are whole and newer than their sources", async () => {
  const root = mkdtempSync(join(tmpdir(), "norvane-build-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const page = join(root, "index.html");
  writeFileSync(page, "<p>A page</p>");
  const at = (minutes: number) => new Date(Date.now() + minutes * 60_000);
  utimesSync(page, at(-1), at(-1));
  // `emptyOutDir: false` keeps Vite from clearing away the folder that is put in the way below.
  const run = () =>
    build({
      root,
      configFile: false,
      logLevel: "silent",
      plugins: [buildMark()],
      build: { emptyOutDir: false },
    });

  // as on a full disk: one of the files can't be written
  mkdirSync(join(root, "dist", "index.html"), { recursive: true });
  await expect(run()).rejects.toThrow();
  expect(await areBuilt(root)).toBe(false);

  rmSync(join(root, "dist"), { recursive: true });
  await run();
  expect(await areBuilt(root)).toBe(true);
  utimesSync(page, at(1), at(1));
  expect(await areBuilt(root)).toBe(false);

  // by a clock that was ahead
  utimesSync(join(root, "dist", BUILD_MARK), at(60), at(60));
  // The mark is newer than the page, 60 minutes ahead against 1, so only the comparison with the
  // present can refuse it.
  expect(await areBuilt(root)).toBe(false);
});
