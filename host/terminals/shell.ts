import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { readFile, readlink } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, delimiter, join } from "node:path";
import { promisify } from "node:util";
import type { IPty } from "@lydell/node-pty";
import type { TerminalSize } from "#protocol/host/pty.ts";
import { HostFailure, messageOf } from "../core/failure.ts";
import { isFolder } from "../core/files.ts";
import type { Program } from "./program.ts";
import { createTyped } from "./typed.ts";

/** How long a program gets to tidy up before it is ended. */
const GRACE_MS = 2_000;

export interface ShellStart extends TerminalSize {
  cwd?: string | undefined;
  environment: Readonly<Record<string, string>>;
  onOutput(text: string): void;
  onExit(exitCode: number): void;
}

export interface Shell extends Program {
  cwd: string;
  /** The folder in which the shell should have begun, and could not. */
  missingCwd?: string;
}

/** The person's own shell, as in any terminal. */
export async function startShell(start: ShellStart): Promise<Shell> {
  const { cols, rows, environment, onOutput, onExit } = start;
  const { spawn } = await loadPty();
  const home = homedir();
  // in a folder that isn't there it would end at once
  const isThere = start.cwd !== undefined && (await isFolder(start.cwd));
  const cwd = isThere ? start.cwd! : home;
  const [program, args] = findShell(environment);
  const env = { ...environment, TERM: "xterm-256color", COLORTERM: "truecolor", TERM_PROGRAM: "Norvane" };
  const terminal = spawn(program, args, { name: "xterm-256color", cols, rows, cwd, env });
  const ended = new Promise<void>((resolve) => {
    terminal.onExit(({ exitCode, signal }) => {
      resolve();
      onExit(signal ? SIGNAL_EXIT + signal : exitCode);
    });
  });
  terminal.onData(onOutput);

  return {
    cwd,
    ...(start.cwd && !isThere && { missingCwd: start.cwd }),
    pause: () => terminal.pause(),
    resume: () => terminal.resume(),
    write: createTyped(terminal),
    resize: (toCols, toRows) => terminal.resize(toCols, toRows),
    look: () => look(terminal, program),
    async end() {
      await hangUp(terminal, ended);
    },
  };
}

/** What shells answer for a program that a signal has ended. */
const SIGNAL_EXIT = 128;

async function loadPty() {
  try {
    return await import("@lydell/node-pty");
  } catch (error) {
    // it comes ready-made, and not for every system
    throw new HostFailure("PTY_UNAVAILABLE", messageOf(error));
  }
}

function findShell(environment: Readonly<Record<string, string>>): [program: string, args: string[]] {
  if (process.platform === "win32") {
    const folders = (environment.PATH ?? environment.Path ?? "").split(delimiter);
    const hasNew = folders.some((folder) => folder && existsSync(join(folder, "pwsh.exe")));
    return [hasNew ? "pwsh.exe" : "powershell.exe", ["-NoLogo"]];
  }
  const own = [environment.SHELL, "/bin/bash"].find((path) => path && existsSync(path)) ?? "/bin/sh";
  // there, terminals start login shells, and people set them up for that
  return [own, process.platform === "darwin" ? ["-l"] : []];
}

/** Ends a terminal's programs as closing any terminal does: what was started to stay, by `nohup`, stays. */
async function hangUp(terminal: IPty, ended: Promise<void>) {
  if (process.platform === "win32") {
    execFile("taskkill", ["/pid", String(terminal.pid), "/t", "/f"], () => undefined);
    return ended;
  }
  const { foreground } = await readStatus(terminal.pid);
  signal(terminal.pid, "SIGHUP");
  if (foreground) signal(-foreground, "SIGHUP");
  // a paused terminal would never tell its end
  terminal.resume();
  const timer = setTimeout(() => {
    if (foreground) signal(-foreground, "SIGKILL");
    signal(terminal.pid, "SIGKILL");
  }, GRACE_MS);
  await ended;
  clearTimeout(timer);
}

function signal(pid: number, name: NodeJS.Signals) {
  try {
    process.kill(pid, name);
  } catch {
    // ended by itself
  }
}

async function look(terminal: IPty, program: string): Promise<{ isBusy: boolean; cwd?: string }> {
  const cwd = await readFolder(terminal.pid).catch(() => undefined);
  if (process.platform === "linux") {
    const { group, foreground } = await readStatus(terminal.pid);
    return { isBusy: foreground !== undefined && foreground !== group, ...(cwd && { cwd }) };
  }
  // Windows names the shell whatever runs in it
  const isBusy = process.platform === "darwin" && nameOf(terminal.process) !== nameOf(program);
  return { isBusy, ...(cwd && { cwd }) };
}

/** The name of a program; login shells call themselves "-zsh". */
const nameOf = (program: string) => basename(program).replace(/^-/, "");

/** Reads which group of processes the shell is, and which one has the terminal. */
async function readStatus(pid: number): Promise<{ group?: number; foreground?: number }> {
  if (process.platform !== "linux") return {};
  const stat = await readFile(`/proc/${pid}/stat`, "utf8").catch(() => "");
  // the name of the program, in brackets, may hold blanks
  const fields = stat.replace(/^.*\)/s, "").trim().split(" ").map(Number);
  const [group, foreground] = [fields[2], fields[5]];
  return { ...(group && { group }), ...(foreground && foreground > 0 && { foreground }) };
}

async function readFolder(pid: number): Promise<string | undefined> {
  if (process.platform === "linux") return readlink(`/proc/${pid}/cwd`);
  if (process.platform !== "darwin") return undefined;
  const { stdout } = await promisify(execFile)("lsof", ["-a", "-p", String(pid), "-d", "cwd", "-Fn"]);
  return /^n(.+)$/m.exec(stdout)?.[1];
}
