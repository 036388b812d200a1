import { appendFile, mkdir, readFile, rename, stat } from "node:fs/promises";
import { dirname, join } from "node:path";

const MAX_BYTES = 4 * 1024 * 1024;
const MAX_RECENT_CHARACTERS = 64 * 1024;

export type Level = "info" | "warn" | "error";

/**
 * The host's log file: what went wrong and when, under the trace ids that the pages show. It never holds
 * arguments or results.
 */
export function createLog(folder: string) {
  const file = join(folder, "host.log");
  let writing = Promise.resolve();
  /** The host works on without its log, as on a full disk. */
  const enqueue = (task: () => Promise<void>) => {
    writing = writing
      .then(task)
      .catch((error) => console.error("[host] the log file can't be written:", error));
  };
  enqueue(() => startAfresh(file));

  function write(level: Level, tag: string, message: string, fields: Record<string, unknown> = {}) {
    const more = Object.entries(fields).map(([name, value]) => ` ${name}=${JSON.stringify(value)}`);
    const line = `${new Date().toISOString()} ${level} [${tag}] ${message}${more.join("")}\n`;
    if (level === "error") process.stderr.write(line);
    enqueue(() => appendFile(file, line, { mode: 0o600 }));
  }

  return {
    write,
    async readRecent(): Promise<string> {
      await writing;
      const content = await readFile(file, "utf8").catch(() => "");
      return content.slice(-MAX_RECENT_CHARACTERS);
    },
    /** Settles when everything so far is in the file. */
    flush: () => writing,
  };
}

export type Log = ReturnType<typeof createLog>;

/** Keeps one older file, so that the log never grows without end. */
async function startAfresh(file: string) {
  await mkdir(dirname(file), { recursive: true });
  const size = await stat(file).then(
    (found) => found.size,
    () => 0,
  );
  if (size > MAX_BYTES) await rename(file, `${file}.old`);
}
