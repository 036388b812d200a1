import { type ChildProcess, spawn } from "node:child_process";
import { mkdir } from "node:fs/promises";
import type { Readable, Writable } from "node:stream";
import { createDevtools } from "#machine/devtools.ts";
import { UNSEEN_FLAGS } from "#machine/unseenBrowser.ts";
import { HostFailure } from "../core/failure.ts";

/** The browser that is installed on this computer. */
export interface BrowserProgram {
  path: string;
  /**
   * Whether the browser has no sandbox; only for tests of our own pages, on machines where everything runs as root:
   * none has one there.
   */
  isUnboxed?: boolean;
}

const FLAGS = [
  ...UNSEEN_FLAGS,
  // nobody would see what it asks
  "--deny-permission-prompts",
  // pages are drawn for tabs, whose window may lie behind others
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
];
const CLOSE_PATIENCE_MS = 3_000;

/** Foreign pages run nowhere without the browser's sandbox, which no browser has as root. */
export const canShowPages = (program: BrowserProgram | undefined): program is BrowserProgram =>
  program !== undefined && (program.isUnboxed === true || process.getuid?.() !== 0);

/** Starts it without a window, with a folder for all that it keeps. */
export async function startBrowser(program: BrowserProgram, profile: string, onEnd: () => void) {
  await mkdir(profile, { recursive: true, mode: 0o700 });
  const child = spawn(
    program.path,
    [...FLAGS, ...(program.isUnboxed ? ["--no-sandbox"] : []), `--user-data-dir=${profile}`, "about:blank"],
    {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      // Ctrl+C in the terminal would end it before it has written down its sign-ins
      detached: process.platform !== "win32",
    },
  );
  const ended = endOf(child);
  const devtools = createDevtools(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const version = await devtools.ask("Browser.getVersion").catch(() => null);
  if (!version) {
    child.kill("SIGKILL");
    throw new HostFailure("BROWSER_FAILED", "The browser doesn't start.");
  }
  void ended.then(onEnd);
  return {
    devtools,
    /** The browser's name as people's browsers have it: a person sits before this one, too. */
    userAgent: String(version.userAgent).replace("Headless", ""),
    /** Ends the browser, which writes down what it keeps. */
    async end() {
      devtools.ask("Browser.close").catch(() => undefined);
      const impatience = setTimeout(() => child.kill("SIGKILL"), CLOSE_PATIENCE_MS);
      await ended;
      clearTimeout(impatience);
    },
  };
}

export type RunningBrowser = Awaited<ReturnType<typeof startBrowser>>;

const endOf = (child: ChildProcess) =>
  new Promise<void>((resolve) => {
    child.once("error", () => resolve());
    child.once("exit", () => resolve());
  });

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { darwin: "macOS", win32: "Windows" };

/** What pages hear of the browser, in both of the ways in which it says that. */
export function identityOf(userAgent: string, language: string) {
  const version = /Chrome\/(\d+)/.exec(userAgent)?.[1] ?? "";
  return {
    userAgent,
    acceptLanguage: language,
    userAgentMetadata: {
      brands: [
        { brand: "Chromium", version },
        { brand: "Not A(Brand", version: "24" },
      ],
      platform: SYSTEMS[process.platform] ?? "Linux",
      platformVersion: "",
      architecture: process.arch === "arm64" ? "arm" : "x86",
      model: "",
      mobile: false,
    },
  };
}
