/*
 * Starts a hundred searches at once and aborts them after 0 to 19 milliseconds, five for each
 * delay, so that aborts fall into different stages of a run. One that never settled would hang the
 * test.
 */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { Place } from "./grants.ts";
import { runRipgrep } from "./ripgrep.ts";

test("a search that nobody waits for any more ends, at whatever moment", async () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "norvane-search-")));
  for (let file = 0; file < 50; file++) writeFileSync(join(root, `${file}`), "word\n".repeat(200));
  const searches = Array.from({ length: 100 }, async (_, at) => {
    const nobody = new AbortController();
    const leaving = setTimeout(() => nobody.abort(), at % 20);
    // The output has to be drained, or the stream never closes and `runRipgrep` keeps waiting.
    const read = (output: NodeJS.ReadableStream) => void output.resume();
    const args = ["word", "./"];
    await runRipgrep({ root, path: "" } as Place, { args, signal: nobody.signal, limitMs: 60_000, read });
    clearTimeout(leaving);
  });
  expect(await Promise.all(searches)).toHaveLength(100);
  rmSync(root, { recursive: true });
});
