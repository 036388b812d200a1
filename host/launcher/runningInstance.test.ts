/*
 * Announces an instance whose port accepts connections but never answers, and expects the second
 * start to fail in words once its patience ends.
 */
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { announceInstance, showRunningInstance } from "./runningInstance.ts";

test("a second start says that the first one hangs, in place of waiting for it", async () => {
  const dataDir = mkdtempSync(join(tmpdir(), "norvane-start-"));
  // A socket's error without a listener would be thrown and end the test run.
  const mute = createServer((socket) => socket.on("error", () => undefined));
  await once(mute.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => {
    mute.close();
    rmSync(dataDir, { recursive: true, force: true });
  });
  const { port } = mute.address() as AddressInfo;
  await announceInstance(dataDir, { port, backendPort: null, secret: "secret", hasWindow: true });

  // Waits 50 ms in place of the usual 15 seconds.
  await expect(showRunningInstance(dataDir, 50)).rejects.toThrow(`doesn't react (port ${port})`);
});
