import { randomUUID } from "node:crypto";
import { arch, hostname, platform, release } from "node:os";
import type { DeviceIdentity } from "#protocol/host/desktop.ts";
import { readJson, writePrivately } from "../core/files.ts";
import { readMachineMark } from "./machineMark.ts";

interface Installation {
  fingerprint: string;
  /** A mark of the computer on which the fingerprint was made. */
  machine?: string | undefined;
}

/**
 * This installation as the backend knows it. Its fingerprint is made once and stays with the data folder, but for a
 * computer that was set up from another one's files: both may be in use.
 */
export function createIdentity(file: string, readMachine = readMachineMark) {
  let reading: Promise<DeviceIdentity> | undefined;
  return () =>
    (reading ??= read().catch((error) => {
      reading = undefined;
      throw error;
    }));

  async function read(): Promise<DeviceIdentity> {
    const [stored, machine] = await Promise.all([readJson<Installation>(file), readMachine()]);
    const isCopied = Boolean(stored?.machine && machine) && stored?.machine !== machine;
    const fingerprint = (!isCopied && stored?.fingerprint) || randomUUID();
    if (fingerprint !== stored?.fingerprint || (machine && !stored.machine))
      await writePrivately(file, { fingerprint, machine } satisfies Installation);
    return { fingerprint, name: hostname(), platform: platform(), arch: arch(), osVersion: release() };
  }
}
