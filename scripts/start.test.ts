/*
 * Starts the real start.ts as child processes, each installation with a temporary data folder and
 * ports of its own, and watches them from outside: what they print, how they exit, which ports
 * answer. The settings from newInstallation go to start, said waits for a line of output and ended
 * for the exit. Cleanup is registered with the running test, so these helpers work only inside
 * one.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { get, type IncomingMessage } from "node:http";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { findBrowser } from "../host/launcher/findBrowser.ts";
import { freePort } from "./freePort.ts";

test("a second start joins the first, and ending the first leaves nothing behind", async () => {
  const { dataDir, port, backendPort, settings } = await newInstallation();
  const first = start(settings);
  const address = /Norvane is open at (\S+)/;
  const opened = await said(first, address);
  const secret = await cookieFrom(opened);
  for (const place of readablePlaces(first, dataDir)) expect(textOf(place), place).not.toContain(secret);

  // Listening begins before the second start, because it is the first program that prints the new
  // address. This call gathers output afresh, so the address printed earlier can't match again.
  const openedAnew = said(first, address);
  const second = start(settings);
  expect(await said(second, /(already runs)/)).toBeTruthy();
  expect(await ended(second)).toBe(0);
  expect(new URL(await openedAnew).host).toBe(new URL(opened).host);
  expect(await cookieFrom(await openedAnew)).toBe(secret);

  // The ports are the same but the data folder is another, so there is no running instance to join
  // and the start must fail on the port.
  const elsewhere = start({ ...settings, NORVANE_DATA_DIR: join(dataDir, "other") });
  expect(await said(elsewhere, /(Port \d+ is in use .*)/)).toContain(`Port ${port} `);
  expect(await ended(elsewhere)).toBe(1);

  first.kill("SIGINT");
  expect(await ended(first)).toBe(0);
  expect([await isListening(port), await isListening(backendPort)]).toEqual([false, false]);
}, 60_000);

test("a second installation shares the backend of the first by one setting", async () => {
  const [one, other] = [await newInstallation(), await newInstallation()];
  const shared = { ...other.settings, NORVANE_BACKEND_OF: one.dataDir };
  // Nothing runs on the first data folder yet, so the start must end with a message that names it.
  expect(await said(start(shared), /(No Norvane with a backend .*)/)).toContain(one.dataDir);

  const address = /Norvane is open at (\S+)/;
  const first = new URL(await said(start(one.settings), address));
  const second = new URL(await said(start(shared), address));
  // the backend answers pages of this name alone
  expect([second.hostname, second.port]).toEqual([first.hostname, String(other.port)]);
  expect(await isListening(other.backendPort)).toBe(false);
}, 60_000);

test.skipIf(process.platform !== "linux")(
  "host and backend know the browser, also without a window",
  async () => {
    const { pid } = start((await newInstallation()).settings);
    // The list of ids ends with a space, so "41 42 " splits into "41", "42" and an empty string,
    // which the filter below drops.
    const childrenOf = (id: unknown) => readFileSync(`/proc/${id}/task/${id}/children`, "utf8").split(" ");
    const settingsOf = (id: string) => readFileSync(`/proc/${id}/environ`, "utf8").split("\0");
    const browser = `NORVANE_BROWSER=${findBrowser(process.env)}`;
    // a process that has only just begun has no settings yet
    const knowIt = () =>
      childrenOf(pid)
        .filter(Boolean)
        .map((id) => settingsOf(id).includes(browser));
    // Two times true means exactly two children, each with the whole setting in its environment.
    // Polling covers the time before both have been started.
    await expect.poll(knowIt, { timeout: 30_000 }).toEqual([true, true]);
  },
  60_000,
);

test("of two starts at once one runs, and the other finds it; a third waits until the first has ended", async () => {
  const { settings } = await newInstallation();
  const programs = [start(settings), start(settings)];
  // The answers keep the order of the programs, so the index of "is open" finds the one that runs.
  // Either may win, hence the sorting before the comparison.
  const answers = await Promise.all(programs.map((each) => said(each, /(is open|already runs)/)));
  expect(answers.toSorted()).toEqual(["already runs", "is open"]);
  // Its end isn't awaited: the third start has to meet a program that is still ending, and open by
  // itself instead of joining it.
  programs[answers.indexOf("is open")]!.kill("SIGTERM");
  expect(await said(start(settings), /(is open|already runs)/)).toBe("is open");
}, 60_000);

// a real browser that needs no screen, behind a shell script
test.skipIf(process.platform === "win32").each<[what: string, end: (dataDir: string) => Promise<unknown>]>([
  ["its last window is closed", closeWindow],
  [
    "its browser crashes",
    async (dataDir) => process.kill(Number(readFileSync(join(dataDir, "pid"))), "SIGKILL"),
  ],
])(
  "Norvane ends when %s, and leaves nothing behind",
  async (_what, end) => {
    const { dataDir, port, backendPort, settings } = await newInstallation();
    const browser = join(dataDir, "browser.sh");
    // With exec the browser takes over the process of the shell, so the id written to the pid file
    // is the browser's own, and the crash case kills the right process. Port 0 lets the browser
    // choose a debugging port, which it writes into its profile for closeWindow to read.
    const program = `exec "${findBrowser(process.env)}" --headless=new --remote-debugging-port=0 "$@"`;
    writeFileSync(browser, `#!/bin/sh\necho $$ > "${dataDir}/pid"\n${program}\n`, { mode: 0o700 });

    // On Linux a start without a display opens no window, so DISPLAY gets some value; the headless
    // browser doesn't draw there. The empty options leave out --no-window.
    const norvane = start({ ...settings, NORVANE_BROWSER: browser, DISPLAY: ":none" }, []);
    await said(norvane, /(Norvane is open in its window)/);
    await end(dataDir);
    expect(await ended(norvane)).toBe(0);
    expect([await isListening(port), await isListening(backendPort)]).toEqual([false, false]);
  },
  60_000,
);

/** Closes the window as its cross does. */
async function closeWindow(dataDir: string) {
  // The first line of this file is the debugging port, the second a path that isn't needed here.
  const [port] = readFileSync(join(dataDir, "browser/DevToolsActivePort"), "utf8").split("\n");
  const browser = `http://127.0.0.1:${port}/json`;
  const pages = (await (await fetch(`${browser}/list`)).json()) as { id: string }[];
  for (const { id } of pages) await fetch(`${browser}/close/${id}`);
}

async function newInstallation() {
  const dataDir = mkdtempSync(join(tmpdir(), "norvane-start-"));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
  // One folder serves as data and as pages. As NORVANE_PAGES_DIR is set, start.ts doesn't build
  // the pages, and an empty index.html stands in for them.
  writeFileSync(join(dataDir, "index.html"), "");
  const [port, backendPort] = [await freePort(), await freePort()];
  const settings = {
    NORVANE_DATA_DIR: dataDir,
    NORVANE_PAGES_DIR: dataDir,
    NORVANE_PORT: String(port),
    NORVANE_BACKEND_PORT: String(backendPort),
  };
  return { dataDir, port, backendPort, settings };
}

function start(settings: Record<string, string>, options = ["--no-window"]): ChildProcess {
  const script = join(import.meta.dirname, "start.ts");
  const program = spawn(process.execPath, [script, ...options], { env: { ...process.env, ...settings } });
  // Vitest runs these hooks in reverse order, so the program has ended before the hook of
  // newInstallation deletes its folder.
  onTestFinished(async () => {
    program.kill("SIGINT");
    await ended(program);
  });
  return program;
}

/**
 * Resolves with the first group of the pattern, so a pattern without a group would never be found.
 * Both streams are gathered in one string, since a line can arrive in pieces; an exit before the
 * match rejects.
 */
function said(program: ChildProcess, pattern: RegExp): Promise<string> {
  return new Promise((resolve, reject) => {
    let output = "";
    for (const stream of [program.stdout, program.stderr]) {
      stream?.setEncoding("utf8").on("data", (text) => {
        output += text;
        const found = pattern.exec(output)?.[1];
        if (found) resolve(found);
      });
    }
    program.once("exit", () => reject(new Error(`It ended without saying so: ${output}`)));
  });
}

/** What a browser gets that opens the pages. */
async function cookieFrom(address: string): Promise<string> {
  const { host, port, pathname, search } = new URL(address);
  const headers = { host };
  const answer = await new Promise<IncomingMessage>((resolve, reject) =>
    get({ host: "127.0.0.1", port, path: pathname + search, headers }, resolve).on("error", reject),
  );
  // From "norvane-4000=abc; Path=/" this takes "abc". Without such a cookie the match is null, and
  // reading its group throws, which fails the test.
  return /^norvane-\d+=([^;]+)/.exec(answer.headers["set-cookie"]?.[0] ?? "")![1]!;
}

/** Every file of the installation, and what its programs were started with, where the system shows that. */
function readablePlaces(program: ChildProcess, dataDir: string): string[] {
  const files = readdirSync(dataDir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
  const children = `/proc/${program.pid}/task/${program.pid}/children`;
  if (!existsSync(children)) return files;
  // The program itself comes first, then its direct children. Trimming keeps the final space from
  // adding an empty id.
  const programs = [program.pid, ...readFileSync(children, "utf8").trim().split(" ")];
  return [...files, ...programs.flatMap((pid) => [`/proc/${pid}/environ`, `/proc/${pid}/cmdline`])];
}

function textOf(place: string): string {
  try {
    return readFileSync(place, "utf8");
  } catch (error) {
    // the lock of a start goes in these very moments
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return "";
    throw error;
  }
}

/**
 * The exit event comes only once, so a program that has already exited is answered from its exit
 * code. One that a signal kills while this waits gives null.
 */
function ended(program: ChildProcess): Promise<number | null> {
  if (program.exitCode !== null) return Promise.resolve(program.exitCode);
  return new Promise((resolve) => program.once("exit", resolve));
}

function isListening(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port, "127.0.0.1");
    socket.on("connect", () => resolve(true)).on("error", () => resolve(false));
    // The probe closes its own connection, so that it doesn't stay open on the server it has
    // found.
    socket.on("connect", () => socket.destroy());
  });
}
