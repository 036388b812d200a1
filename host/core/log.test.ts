/*
 * Puts a plain file where the log's folder belongs, then clears it away and expects the same log
 * object to write again.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createLog } from "./log.ts";

test("a log that can't be written stops nobody, and is written as soon as it can be", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const root = mkdtempSync(join(tmpdir(), "norvane-log-"));
  const folder = join(root, "host");
  writeFileSync(folder, "in the way");
  const log = createLog(folder);
  // Without this wait the queued start would run only after the folder is there, and nothing would
  // fail.
  await log.flush();

  rmSync(folder);
  mkdirSync(folder);
  log.write("warn", "test", "kept");
  expect(await log.readRecent()).toMatch(/ warn \[test\] kept\n$/);
  rmSync(root, { recursive: true });
});
