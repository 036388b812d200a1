import { spawn } from "node:child_process";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import type { Place } from "../../files/grants.ts";
import { within } from "../../files/inside.ts";
import { PASSED_OVER } from "../../core/guarded.ts";
import { boxForReading, findBox } from "../../processes/box.ts";
import { SEARCH_LIMIT_MS } from "./constants.ts";
import { ToolFailure } from "./failure.ts";

/**
 * Searches a folder and tells `onLine` each line of the answer. It passes over keys and passwords, which are
 * read only by their name. Answers whether it was cut short.
 */
export async function search(
  place: Place,
  args: string[],
  onLine: (line: string) => void,
  signal: AbortSignal,
): Promise<{ isCut: boolean }> {
  const { rgPath } = await import("@vscode/ripgrep");
  const globs = PASSED_OVER.flatMap((name) => ["--iglob", `!${name}`]);
  const options = ["--no-config", "--hidden", "--no-require-git", "--no-messages", ...globs, ...args];
  const box = await findBox();
  if (box) return run(box, boxForReading(place.root, place.path, rgPath, options), undefined);
  return within(place.root, join(place.path, "*"), (name) => run(rgPath, options, dirname(name)));

  function run(program: string, all: string[], cwd: string | undefined): Promise<{ isCut: boolean }> {
    return new Promise((resolve, reject) => {
      const searching = spawn(program, all, { cwd, env: {}, stdio: ["ignore", "pipe", "pipe"] });
      let isCut = false;
      let complaint = "";
      const stop = () => {
        isCut = true;
        searching.kill("SIGKILL");
      };
      const timer = setTimeout(stop, SEARCH_LIMIT_MS);
      signal.addEventListener("abort", stop, { once: true });
      createInterface({ input: searching.stdout }).on("line", onLine);
      searching.stderr.on("data", (text: Buffer) => (complaint = `${complaint}${text}`.slice(0, 1_000)));
      searching.once("error", reject);
      searching.once("close", (code) => {
        clearTimeout(timer);
        signal.removeEventListener("abort", stop);
        // 1 without a word says that nothing was found
        if (isCut || code === 0 || !complaint) resolve({ isCut });
        else reject(new ToolFailure("invalid_param_format", complaint.trim()));
      });
    });
  }
}
