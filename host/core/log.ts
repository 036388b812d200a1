import { appendFile, mkdir, readFile, rename, stat } from "node:fs/promises";
import { dirname, join } from "node:path";

const MAX_BYTES = 4 * 1024 * 1024;
const MAX_RECENT_CHARACTERS = 64 * 1024;

/** The file beside the host's log for whatever backend and host print as errors, also while they crash. */
export const ERRORS_FILE = "errors.log";

export type Level = "info" | "warn" | "error";

/**
 * The host's log: what went wrong and when, under the trace ids that the pages show. It never holds arguments or
 * results.
 */
export function createLog(folder: string) {
  const file = createLogFile(join(folder, "host.log"));

  return {
    write(level: Level, tag: string, message: string, fields: Record<string, unknown> = {}) {
      const more = Object.entries(fields).map(([name, value]) => ` ${name}=${JSON.stringify(value)}`);
      const line = `${new Date().toISOString()} ${level} [${tag}] ${message}${more.join("")}\n`;
      if (level === "error") process.stderr.write(line);
      file.append(line);
    },
    /** The last lines of the log, with what backend and host printed when they failed. */
    async readRecent(): Promise<string> {
      await file.flush();
      const parts = await Promise.all([ERRORS_FILE, "host.log"].map((name) => readEnd(join(folder, name))));
      return parts.join("");
    },
    /** Settles when everything so far is in the file. */
    flush: file.flush,
  };
}

export type Log = ReturnType<typeof createLog>;

/** A file that holds up nobody: a full disk only costs the lines that it had no room for. */
export function createLogFile(path: string) {
  let writing = Promise.resolve();
  const enqueue = (task: () => Promise<void>) => {
    writing = writing
      .then(task)
      .catch((error) => console.error("[host] the log file can't be written:", error));
  };
  enqueue(() => startAfresh(path));
  return {
    append: (text: string) => enqueue(() => appendFile(path, text, { mode: 0o600 })),
    flush: () => writing,
  };
}

async function readEnd(path: string): Promise<string> {
  const content = await readFile(path, "utf8").catch(() => "");
  return content.slice(-MAX_RECENT_CHARACTERS);
}

/** Keeps one older file, so that the log never grows without end. */
async function startAfresh(file: string) {
  await mkdir(dirname(file), { recursive: true });
  const size = await stat(file).then(
    (found) => found.size,
    () => 0,
  );
  if (size > MAX_BYTES) await rename(file, `${file}.old`);
}
