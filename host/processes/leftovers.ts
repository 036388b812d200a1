import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { messageOf } from "../core/failure.ts";
import { readJson, writePrivately } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import { send } from "./descendants.ts";

/** Other programs get the number of one that has ended; they have not started at the same moment. */
interface Started {
  pid: number;
  startedAt: string;
}

/**
 * Notes which commands run, so that the next host can end those that outlived this one. A box ends with its host by
 * itself.
 */
export function createLeftovers(file: string) {
  const enqueue = createQueues();
  const running = new Map<number, Started>();
  const write = () =>
    enqueue("", async () => {
      if (running.size > 0) await writePrivately(file, [...running.values()]);
      else await rm(file, { force: true });
    }).catch((error) => console.error("[agents] running commands can't be noted:", messageOf(error)));

  return {
    /** Ends the programs that the host before this one left. */
    async end() {
      for (const { pid, startedAt } of (await readJson<Started[]>(file)) ?? []) {
        if (startedAt !== "" && startTimeOf(pid) === startedAt) send(-pid, "SIGKILL");
      }
      await write();
    },
    async add(pid: number) {
      running.set(pid, { pid, startedAt: startTimeOf(pid) });
      await write();
    },
    async remove(pid: number) {
      running.delete(pid);
      await write();
    },
  };
}

function startTimeOf(pid: number): string {
  try {
    // the name of the program, in brackets, may hold blanks
    if (process.platform === "linux")
      return readFileSync(`/proc/${pid}/stat`, "utf8").replace(/^.*\)/s, "").trim().split(" ")[19] ?? "";
    if (process.platform === "win32") return "";
    return execFileSync("ps", ["-o", "lstart=", "-p", String(pid)], { encoding: "utf8" }).trim();
  } catch {
    return "";
  }
}
