/*
 * Checks on a real disk that `readLines` gets by without a file, and that a line broken off
 * halfway spoils neither neighbour.
 */
import { appendFileSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { appendLine, readLines } from "./jsonLines.ts";

it("a line that a crash cut off costs only itself", async () => {
  const folder = mkdtempSync(join(tmpdir(), "norvane-lines-"));
  const file = join(folder, "new", "lines.jsonl");
  expect(await readLines(file)).toEqual([]);
  await appendLine(file, { number: 1 });
  // It has no newline at its end: `appendLine` puts one before each record.
  appendFileSync(file, '\n{"number": 2, "text": "half of');
  await appendLine(file, { number: 3 });
  expect(await readLines(file)).toEqual([{ number: 1 }, { number: 3 }]);
  rmSync(folder, { recursive: true });
});
