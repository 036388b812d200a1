import { spawn } from "node:child_process";
import { dirname, join } from "node:path";
import type { Readable } from "node:stream";
import { boxForReading, findBox } from "../processes/box.ts";
import { HostFailure } from "../core/failure.ts";
import type { Place } from "./grants.ts";
import { within } from "./inside.ts";

export interface Search {
  args: string[];
  signal: AbortSignal;
  limitMs: number;
  /** Takes what ripgrep finds. */
  read: (output: Readable) => void;
  /** The text to search in place of files, with "-" as its path. */
  input?: string;
}

/**
 * Searches a folder from within, so that no link leads out of it. Answers whether it was cut short; what ripgrep can't
 * understand fails as "INVALID_SEARCH".
 */
export async function runRipgrep(
  place: Place,
  { args, signal, limitMs, read, input }: Search,
): Promise<{ isCut: boolean }> {
  const { rgPath } = await import("@vscode/ripgrep");
  const options = ["--no-config", "--no-messages", ...args];
  const box = await findBox();
  if (box) return run(box, boxForReading(place.root, place.path, rgPath, options), undefined);
  return within(place.root, join(place.path, "*"), (name) => run(rgPath, options, dirname(name)));

  function run(program: string, all: string[], cwd: string | undefined): Promise<{ isCut: boolean }> {
    return new Promise((resolve, reject) => {
      // a group of its own, so that all of it can be ended
      const detached = process.platform !== "win32";
      const searching = spawn(program, all, { cwd, env: {}, stdio: ["pipe", "pipe", "pipe"], detached });
      let isCut = false;
      let complaint = "";
      const stop = () => {
        isCut = true;
        // a box that is ended while it is being made leaves a child behind, which waits for it for ever
        if (detached && searching.pid) endGroup(searching.pid);
        else searching.kill("SIGKILL");
      };
      const timer = setTimeout(stop, limitMs);
      signal.addEventListener("abort", stop, { once: true });
      if (signal.aborted) stop();
      read(searching.stdout);
      searching.stderr.on("data", (text: Buffer) => (complaint = `${complaint}${text}`.slice(0, 1_000)));
      searching.stdin.on("error", () => undefined); // it may end before it has read everything
      searching.stdin.end(input);
      searching.once("error", reject);
      searching.once("close", (code) => {
        clearTimeout(timer);
        signal.removeEventListener("abort", stop);
        // 1 without a word says that nothing was found
        if (isCut || code === 0 || !complaint) resolve({ isCut });
        else reject(new HostFailure("INVALID_SEARCH", complaint.trim()));
      });
    });
  }
}

function endGroup(pid: number) {
  try {
    process.kill(-pid, "SIGKILL");
  } catch {
    // it has ended by itself
  }
}
