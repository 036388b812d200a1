/*
 * Checks findUpdate against a temporary folder whose modification times are set by hand, then runs
 * a whole updater on the same folder. The steps build on each other: the files left by one check
 * are the starting state of the next.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createUpdater, findUpdate } from "./updater.ts";

const MINUTE = 60_000;

test("files that were changed since the start are an update, once they lie still", async () => {
  const root = mkdtempSync(join(tmpdir(), "norvane-update-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const startedAt = Date.now();
  // Writing stamps a file with the present time, so the wanted time has to be set afterwards.
  const change = (file: string, at: number, text = "") => {
    writeFileSync(join(root, file), text);
    utimesSync(join(root, file), new Date(at), new Date(at));
  };
  mkdirSync(join(root, "host/files"), { recursive: true });
  utimesSync(join(root, "host"), new Date(startedAt - MINUTE), new Date(startedAt - MINUTE));
  change("package.json", startedAt - MINUTE, '{ "version": "1.0.0" }');
  change("host/files/grants.ts", startedAt - MINUTE);
  const look = (minutes: number) => findUpdate(root, startedAt, "1.0.0", startedAt + minutes * MINUTE);
  expect(await look(10)).toBeNull();

  change("host/files/grants.ts", startedAt + 9.5 * MINUTE);
  // At minute 10 the change is 30 s old, less than the 60 s that files must lie still.
  expect(await look(10)).toBeNull();
  expect(await look(20)).toEqual({});
  change("package.json", startedAt + 10 * MINUTE, '{ "version": "1.1.0" }');
  expect(await look(20)).toEqual({ version: "1.1.0" });

  // typing `npm start` once more says that they are complete
  const emit = vi.fn();
  const restart = { root, startedAt, begin: async () => true };
  const updater = createUpdater({ pages: { emit }, version: "1.0.0", restart });
  onTestFinished(updater.close);
  // The newest change is dated ten minutes ahead of the real clock, so it counts as settled only
  // because lookAtOnce passes Infinity as the time.
  await updater.lookAtOnce();
  expect(emit).toHaveBeenCalledWith(
    "updater:onUpdateEvent",
    expect.objectContaining({ data: { version: "1.1.0" } }),
  );
  expect(await updater.operations.getState()).toMatchObject({ status: "downloaded" });
});
