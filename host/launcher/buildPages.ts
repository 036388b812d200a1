import { spawn } from "node:child_process";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { errorCode } from "../core/failure.ts";
import { locked } from "./lock.ts";

const ROOT = join(import.meta.dirname, "../..");
/** A file in the folder of the built pages, as old as the build's beginning: what changed since is not in them. */
export const BUILD_MARK = ".built";
/** Whatever the built pages are made of. */
const SOURCES = [
  "src",
  "protocol",
  "public",
  "scripts/texts",
  "scripts/vite",
  "index.html",
  "overlay.html",
  "drawing.html",
  "form.html",
  "vite.config.ts",
  "package-lock.json",
];

export const MAY_NOT_WRITE: ReadonlySet<string> = new Set(["EACCES", "EPERM", "EROFS"]);

/** All files of which Norvane is made. */
const PROGRAM = [...SOURCES, "backend", "host", "machine", "scripts", "skills", "package.json"];

/** Builds the pages when they are missing or older than their sources. */
export async function buildPagesWhenNeeded() {
  if (await areBuilt(ROOT)) return;
  console.log("Building the pages ...");
  const building = locked("build", async () => {
    // perhaps by another start, for which this one waited
    if (!(await areBuilt(ROOT))) await build();
  });
  await building.catch((error) => {
    if (!MAY_NOT_WRITE.has(errorCode(error) ?? "")) throw error;
    throw new Error(
      `Norvane's files in ${ROOT} have changed and belong to another user, who has to start Norvane once.`,
      { cause: error },
    );
  });
}

/** Whether the pages are built; false also for what a build that broke off has left. */
export async function areBuilt(root: string): Promise<boolean> {
  const built = await changedAt(join(root, "dist", BUILD_MARK));
  // made while the clock was ahead, they would pass for newer than every change until it has caught up
  return built <= Date.now() && built > (await newestOf(root, SOURCES));
}

/** When a file of the program was changed last. */
export const newestSource = (root: string): Promise<number> => newestOf(root, PROGRAM);

async function newestOf(root: string, sources: readonly string[]): Promise<number> {
  return Math.max(...(await Promise.all(sources.map((source) => newestIn(join(root, source))))));
}

function build(): Promise<void> {
  const vite = join(ROOT, "node_modules/vite/bin/vite.js");
  return new Promise((resolve, reject) => {
    const builder = spawn(process.execPath, [vite, "build", "--logLevel", "warn"], {
      cwd: ROOT,
      // what it says beside warnings and errors is for whoever builds by hand
      stdio: ["ignore", "ignore", "pipe"],
    });
    // not inherited: it would fail where its words can't be written
    builder.stderr.on("data", (text: Buffer) => process.stderr.write(text));
    builder.once("error", reject);
    builder.once("exit", (code) =>
      code === 0 ? resolve() : reject(new Error("The pages could not be built.")),
    );
  });
}

async function newestIn(path: string): Promise<number> {
  const entries = await readdir(path, { recursive: true, withFileTypes: true }).catch(() => []);
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  return Math.max(...(await Promise.all([path, ...files].map(changedAt))));
}

async function changedAt(path: string): Promise<number> {
  return stat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  );
}
