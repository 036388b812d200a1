import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readJson, writePrivately } from "../core/files.ts";
import { createBoxFolders } from "./boxFolders.ts";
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

test.skipIf(process.platform !== "linux")("so is a box that its host left as it began", async () => {
  const folder = mkdtempSync(join(tmpdir(), "norvane-boxes-"));
  const last = join(folder, "last");
  mkdirSync(last);
  const start = (...words: string[]) =>
    spawn("bash", ["-c", "read", "box", ...words], { stdio: ["pipe", "ignore", "ignore"] });
  const box = start("--die-with-parent", join(last, "tmp"));
  const other = start(join(last, "tmp"));
  await Promise.all([once(box, "spawn"), once(other, "spawn")]);
  createBoxFolders(folder);
  expect((await once(box, "exit"))[1]).toBe("SIGKILL");
  await expect.poll(() => existsSync(last)).toBe(false);
  expect(other.signalCode).toBeNull();
  other.kill();
  rmSync(folder, { recursive: true });
});
