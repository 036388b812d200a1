import { readFile, writeFile } from "node:fs/promises";
import { constants, setPriority } from "node:os";
import { setTimeout as sleep } from "node:timers/promises";
import { errorCode } from "../core/failure.ts";

const LOW = constants.priority.PRIORITY_BELOW_NORMAL;

/**
 * Lets the windows, the host and whatever else the person works with go first, for a program with a session of its own
 * and all that it starts. While many are at work, the host would else answer several times as late.
 */
export function giveWay(pid: number): void {
  try {
    setPriority(pid, LOW);
  } catch {
    return; // it has ended already
  }
  if (process.platform === "linux") void lowerSession(pid);
}

const RETRY_MS = 50;

/** Linux weighs sessions against each other before it looks at the programs in them; not every system does. */
async function lowerSession(pid: number): Promise<void> {
  for (let tries = 0; tries < 20; tries++) {
    try {
      // a program in a box begins its session a moment after its life
      if (await leadsSession(pid)) return await writeFile(`/proc/${pid}/autogroup`, String(LOW));
    } catch (error) {
      // the system takes only so many such wishes at a time
      if (errorCode(error) !== "EAGAIN") return;
    }
    await sleep(RETRY_MS, undefined, { ref: false });
  }
}

async function leadsSession(pid: number): Promise<boolean> {
  const status = await readFile(`/proc/${pid}/stat`, "utf8");
  // behind the program's name: state, parent, group, session
  const [, , , session] = status.slice(status.lastIndexOf(")") + 2).split(" ");
  return Number(session) === pid;
}
