import { execFile } from "node:child_process";
import { readdir, readFile } from "node:fs/promises";

interface Process {
  pid: number;
  parent: number;
  /** Other programs get the number of one that has ended; they have not started at the same moment. */
  startedAt: string;
}

/** Soon, because a program may leave its parent at once; later now and then. */
const FIRST_LOOKS_MS = [20, 50, 100, 200, 500];
const LOOK_MS = 1_000;

/** Notes what a command starts, also apart from itself, so that all of it can be ended with it. */
export function watchDescendants(pid: number) {
  const known = new Map<number, string>();
  let looks = 0;
  let timer = setTimeout(look, FIRST_LOOKS_MS[0]).unref();

  async function note(): Promise<Process[]> {
    const processes = await listProcesses().catch(() => []);
    // a parent may stand behind its child
    for (let before = -1; before !== known.size;) {
      before = known.size;
      for (const { pid: own, parent, startedAt } of processes)
        if (parent === pid || known.has(parent)) known.set(own, known.get(own) ?? startedAt);
    }
    return processes;
  }

  async function look() {
    await note();
    if (looks >= 0) timer = setTimeout(look, FIRST_LOOKS_MS[++looks] ?? LOOK_MS).unref();
  }

  return {
    async end() {
      clearTimeout(timer);
      looks = -Infinity;
      for (const { pid: own, startedAt } of await note()) {
        if (known.get(own) === startedAt) send(own, "SIGKILL");
      }
    },
  };
}

/** Has a program and all that it has started stand still, for as long as somebody wants that. */
export function createPause(pid: number) {
  const held = new Set<number>();
  let holders = 0;
  return async (): Promise<() => void> => {
    holders++;
    // who was started while others were stopped has one of these for a parent
    for (let before = -1; before !== held.size;) {
      before = held.size;
      for (const { pid: own, parent } of await listProcesses().catch(() => [])) {
        if (held.has(own) || (own !== pid && !held.has(parent))) continue;
        held.add(own);
        send(own, "SIGSTOP");
      }
    }
    return () => {
      if (--holders > 0) return;
      for (const own of held) send(own, "SIGCONT");
      held.clear();
    };
  };
}

/** Tells a process something, or a whole group by its negative number. Whatever has ended already is as it should be. */
export function send(pid: number, signal: NodeJS.Signals) {
  try {
    process.kill(pid, signal);
  } catch {
    // ended by itself
  }
}

async function listProcesses(): Promise<Process[]> {
  if (process.platform !== "linux") return askSystem();
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  const found = await Promise.all(
    pids.map(async (pid) => {
      const stat = await readFile(`/proc/${pid}/stat`, "utf8").catch(() => "");
      // the name of the program, in brackets, may hold blanks
      const fields = stat.replace(/^.*\)/s, "").trim().split(" ");
      return { pid: Number(pid), parent: Number(fields[1]), startedAt: fields[19] ?? "" };
    }),
  );
  return found.filter(({ startedAt }) => startedAt);
}

const askSystem = (): Promise<Process[]> =>
  new Promise((resolve) => {
    execFile("ps", ["-axo", "pid=,ppid=,lstart="], (_error, output) =>
      resolve(
        output.split("\n").flatMap((line) => {
          const [, pid, parent, startedAt = ""] = /^\s*(\d+)\s+(\d+)\s+(.+)$/.exec(line) ?? [];
          return pid ? [{ pid: Number(pid), parent: Number(parent), startedAt }] : [];
        }),
      ),
    );
  });
