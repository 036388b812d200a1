/*
 * Runs small modules in real programs of their own and checks what comes back: the answer, the
 * work's own error or the code of a `ThreadFailure`. The modules are written to a temporary folder
 * that exists only from `beforeAll` to `afterAll`, so each test writes its modules within its own
 * body.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, beforeAll, expect, it } from "vitest";
import { inThread, openThread } from "./threads.ts";

let folder: string;
beforeAll(() => void (folder = mkdtempSync(join(tmpdir(), "norvane-threads-"))));
afterAll(() => rmSync(folder, { recursive: true }));

const LIMITS = { megabytes: 100, seconds: 60 };

function moduleWith(name: string, code: string): string {
  const path = join(folder, `${name}.mjs`);
  writeFileSync(path, `export default async (input) => { ${code} }`);
  return pathToFileURL(path).href;
}

it("answers with what the work made of its input, or fails as the work did", async () => {
  // The open interval would keep a program alive; the answer still arrives, and `inThread` kills
  // the program afterwards.
  const work = moduleWith(
    "double",
    `setInterval(() => undefined, 1000); // left open
     if (input.length === 0) throw new RangeError("nothing there");
     return { doubled: input.map((byte) => byte * 2) };`,
  );
  expect(await inThread(work, new Uint8Array([1, 2]), LIMITS)).toEqual({ doubled: new Uint8Array([2, 4]) });
  await expect(inThread(work, [], LIMITS)).rejects.toThrow(new RangeError("nothing there"));
});

it("answers several questions in one program, and none after its end", async () => {
  const thread = openThread(
    moduleWith("count", "return [process.pid, (globalThis.count ??= 0, ++count)]"),
    LIMITS,
  );
  const count = async () => (await thread.ask(0)) as [pid: number, count: number];
  // One after the other, as `ask` takes the next message for its answer. An equal process id and a
  // global count of 1, then 2, show that both questions met the same loaded module.
  const [[pid, one], [again, two]] = [await count(), await count()];
  expect([again, one, two]).toEqual([pid, 1, 2]);
  thread.end();
  await expect(thread.ask(0)).rejects.toMatchObject({ code: "STOPPED" });
});

it("ends what takes too much memory, too long, or isn't wanted any more, and lets the next ones in", async () => {
  const greedy = moduleWith("greedy", `const all = []; for (;;) all.push(new Array(1000).fill(all.length));`);
  const endless = moduleWith("endless", `for (;;) input++;`);
  const stop = new AbortController();
  // The first two take both places. The third is still waiting when `abort()` comes, so it fails
  // with STOPPED before it starts a program, and its place goes to the fourth.
  const works = [
    inThread(greedy, 0, { megabytes: 20, seconds: 60 }),
    inThread(endless, 0, { megabytes: 20, seconds: 0.05 }),
    inThread(endless, 0, { megabytes: 20, seconds: 60, signal: stop.signal }),
    inThread(moduleWith("quick", "return input"), "done", LIMITS),
  ];
  stop.abort();
  expect(
    (await Promise.allSettled(works)).map((work) => ("value" in work ? work.value : work.reason.code)),
  ).toEqual(["TOO_LARGE", "TOO_LONG", "STOPPED", "done"]);
});
