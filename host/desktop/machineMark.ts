import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";

const run = promisify(execFile);

/** The same for as long as this computer's system is; nothing where it has none. Nobody can tell the system's own id from it. */
export async function readMachineMark(): Promise<string | undefined> {
  const id = await readMachineId().catch(() => "");
  return id.trim() ? createHash("sha256").update(`norvane ${id.trim()}`).digest("hex") : undefined;
}

async function readMachineId(): Promise<string> {
  if (process.platform === "darwin") {
    const { stdout } = await run("/usr/sbin/ioreg", ["-rd1", "-c", "IOPlatformExpertDevice"]);
    return /"IOPlatformUUID" = "([^"]+)"/.exec(stdout)?.[1] ?? "";
  }
  if (process.platform === "win32") {
    const reg = join(process.env.SystemRoot ?? "C:\\Windows", "System32", "reg.exe");
    const { stdout } = await run(reg, [
      "query",
      "HKLM\\SOFTWARE\\Microsoft\\Cryptography",
      "/v",
      "MachineGuid",
    ]);
    return /MachineGuid\s+REG_SZ\s+(\S+)/.exec(stdout)?.[1] ?? "";
  }
  return readFile("/etc/machine-id", "utf8");
}
