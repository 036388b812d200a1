import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readJson, writePrivately } from "../core/files.ts";
import { createLeftovers } from "./leftovers.ts";

test.skipIf(process.platform === "win32")(
  "a command that outlived its host is ended, and no other program that has its number now",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "norvane-leftovers-"));
    const file = join(folder, "running.json");
    const [left, other] = [1, 2].map(() => spawn("sleep", ["60"], { detached: true, stdio: "ignore" }));
    await createLeftovers(file).add(left!.pid!);
    const noted = (await readJson<object[]>(file)) ?? [];
    await writePrivately(file, [...noted, { pid: other!.pid, startedAt: "another time" }]);

    const ended = once(left!, "exit");
    await createLeftovers(file).end();
    expect((await ended)[1]).toBe("SIGKILL");
    expect(other!.exitCode ?? other!.signalCode).toBeNull();
    expect(await readJson(file)).toBeNull();
    other!.kill();
    rmSync(folder, { recursive: true });
  },
);
