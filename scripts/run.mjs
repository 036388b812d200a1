// The one entry of `npm start`, `npm test`, `npm run dev`, `npm run demo` and `npm run bench`.
//
// Plain JavaScript on purpose: on a fresh clone it runs on whatever Node the machine has,
// installs the packages when they are missing or older than the lock file, and hands over to the script of
// the same name on the project's own Node, which runs TypeScript directly.
import { spawn, spawnSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const bundledNode = join(
  root,
  "node_modules",
  "node",
  "bin",
  process.platform === "win32" ? "node.exe" : "node",
);
const [task, ...args] = process.argv.slice(2);

/** `npm start` ends so when it wants to begin anew, with the files that lie here by then. */
const START_ANEW = 75;

/** Opens the pages, the same before and after: a browser that shows them goes on. It stands in no file or setting. */
const secret = randomBytes(32).toString("base64url");

/**
 * A git hook or `git bisect run` names its repository to everything that it starts. Our own git commands belong to
 * other folders, and would write into that one.
 */
const OF_ONE_REPOSITORY =
  /^GIT_(DIR|WORK_TREE|INDEX_FILE|PREFIX|COMMON_DIR|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|SHALLOW_FILE|IMPLICIT_WORK_TREE|CONFIG_(PARAMETERS|COUNT))$/;

requireNode();
installPackages();
handOver();

/** With an older one npm leaves out the binaries of the build tools, without a word. */
function requireNode() {
  const [major, minor] = process.versions.node.split(".").map(Number);
  if (major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19)) return;
  console.error(
    `Norvane needs Node.js 20.19 or later, or 22.12 or later; this is ${process.versions.node}. ` +
      "A newer one is at https://nodejs.org.",
  );
  process.exit(1);
}

function installPackages() {
  if (isUpToDate()) return requireRuntime();
  if (task === "start") leaveToRunning();

  console.log("Installing packages (once, about a minute) ...");
  mkdirSync(join(root, ".cache"), { recursive: true });
  const place = mkdtempSync(join(root, ".cache", "packages-"));
  try {
    if (installInto(place)) exchangePackages(place);
    else {
      console.error("The packages could not be installed. Check the network connection and try again.");
      process.exitCode = 1;
    }
  } finally {
    rmSync(place, { recursive: true, force: true });
  }
  if (process.exitCode) process.exit();
  requireRuntime();
}

/**
 * A Norvane that runs already, on the packages that lie here, shows its window, which offers to start anew with those that
 * the new files want.
 */
function leaveToRunning() {
  if (!existsSync(bundledNode)) return;
  const { status } = spawnSync(bundledNode, [join(root, "scripts", "showRunning.ts")], { stdio: "inherit" });
  // 1: none runs, or these packages can't tell
  if (status !== 1) process.exit(status ?? 1);
}

/** Beside those in use: a program that runs goes on with them, and they stay when there is no network. */
function installInto(place) {
  for (const file of ["package.json", "package-lock.json", ".npmrc"])
    if (existsSync(join(root, file))) copyFileSync(join(root, file), join(place, file));
  const npm = process.env.npm_execpath;
  const install = ["ci", "--no-audit", "--no-fund", "--loglevel=error"];
  const options = { cwd: place, stdio: "inherit" };
  // the `node` package picks its binary by an install script, so the scripts must run
  const { status } = npm
    ? spawnSync(process.execPath, [npm, ...install], options)
    : spawnSync("npm", install, { ...options, shell: process.platform === "win32" });
  return status === 0;
}

function exchangePackages(place) {
  const packages = join(root, "node_modules");
  if (existsSync(packages)) {
    // Windows moves no folder with a running program in it, but moves that program
    if (process.platform === "win32" && process.execPath.startsWith(packages)) {
      const elsewhere = join(root, ".cache", "node-before.exe");
      rmSync(elsewhere, { force: true });
      renameSync(process.execPath, elsewhere);
    }
    renameSync(packages, join(place, "before"));
  }
  renameSync(join(place, "node_modules"), packages);
}

/** Norvane's programs are TypeScript, which older versions of Node can't run. */
function requireRuntime() {
  // the one that runs this may have gone with the packages before
  if (existsSync(bundledNode) || (process.features.typescript && existsSync(process.execPath))) return;
  console.error(
    `Norvane brings a Node.js of its own, which npm has left out: its setting "ignore-scripts" keeps packages from ` +
      `fetching programs. Allow it for this one with "npm rebuild node --ignore-scripts=false", or start Norvane ` +
      "with Node.js 24 or later.",
  );
  process.exit(1);
}

/** Whether every package that the lock file wants here is installed in that version. */
function isUpToDate() {
  const libc = process.platform === "linux" && nameLibc();
  const installed = readPackages(join(root, "node_modules", ".package-lock.json"));
  const wanted = readPackages(join(root, "package-lock.json"));
  return Object.entries(wanted).every(
    ([path, entry]) =>
      path === "" || !isForThisMachine(entry, libc) || installed[path]?.version === entry.version,
  );
}

/** Optional packages are binaries for one kind of machine each; npm may have left out ours. */
function isForThisMachine(entry, libc) {
  if (!entry.optional) return true;
  const has = (names, name) => !names || names.includes(name);
  return (
    Boolean(entry.os) &&
    has(entry.os, process.platform) &&
    has(entry.cpu, process.arch) &&
    has(entry.libc, libc)
  );
}

function nameLibc() {
  // else it looks up the names of all open connections
  process.report.excludeNetwork = true;
  return process.report.getReport().header.glibcVersionRuntime ? "glibc" : "musl";
}

function readPackages(lockFile) {
  return existsSync(lockFile) ? JSON.parse(readFileSync(lockFile, "utf8")).packages : {};
}

function handOver() {
  const node = existsSync(bundledNode) ? bundledNode : process.execPath;
  const child = spawn(node, [join(root, "scripts", `${task}.ts`), ...args], {
    cwd: root,
    stdio: ["inherit", "inherit", "inherit", ...(task === "start" ? ["ipc"] : [])],
    env: {
      ...Object.fromEntries(Object.entries(process.env).filter(([name]) => !OF_ONE_REPOSITORY.test(name))),
      PATH: [join(root, "node_modules", ".bin"), process.env.PATH].join(pathSeparator()),
    },
  });
  if (task === "start") child.send(secret);
  // Ctrl+C reaches the child by itself (same terminal); a signal sent to this process alone must be passed on
  const signals = ["SIGINT", "SIGTERM", "SIGHUP"];
  for (const signal of signals) process.on(signal, () => child.kill(signal));
  child.on("exit", (code, signal) => {
    if (code !== START_ANEW) process.exit(code ?? (signal === "SIGINT" ? 130 : 143));
    signals.forEach((signal) => process.removeAllListeners(signal));
    installPackages();
    handOver();
  });
}

function pathSeparator() {
  return process.platform === "win32" ? ";" : ":";
}
