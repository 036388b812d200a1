import { randomUUID } from "node:crypto";
import { arch, hostname, platform, release } from "node:os";
import type { DeviceIdentity } from "#protocol/host/desktop.ts";
import { readJson, writePrivately } from "../core/files.ts";

/** This installation as the backend knows it. Its fingerprint is made once and stays with the data folder. */
export function createIdentity(file: string) {
  let reading: Promise<DeviceIdentity> | undefined;
  return () =>
    (reading ??= read().catch((error) => {
      reading = undefined;
      throw error;
    }));

  async function read(): Promise<DeviceIdentity> {
    const stored = await readJson<{ fingerprint: string }>(file);
    const fingerprint = stored?.fingerprint ?? randomUUID();
    if (!stored) await writePrivately(file, { fingerprint });
    return { fingerprint, name: hostname(), platform: platform(), arch: arch(), osVersion: release() };
  }
}
