// `npm start`: builds the pages when they changed, starts backend and host, and opens the window. It runs until
// the window is closed or Ctrl+C is pressed, and ends whatever it started.
//
//   --no-window   only prints the address, for tests and other browsers
import { once } from "node:events";
import { join, resolve } from "node:path";
import { isDiskFull } from "#machine/fullDisk.ts";
import { surviveLostOutput } from "#machine/output.ts";
import { SETTINGS } from "#protocol/settings.ts";
import { messageOf } from "../host/core/failure.ts";
import { buildPagesWhenNeeded } from "../host/launcher/buildPages.ts";
import { dataFolder, makeDataFolder } from "../host/launcher/dataFolder.ts";
import { findBrowser } from "../host/launcher/findBrowser.ts";
import { keepPages } from "../host/launcher/keepPages.ts";
import { locked } from "../host/launcher/lock.ts";
import { type HostRequest, type Programs, requirePorts, startPrograms } from "../host/launcher/programs.ts";
import {
  ALREADY_RUNS,
  announceInstance,
  END_PATIENCE_MS,
  findBackend,
  type Shown,
  showRunningInstance,
} from "../host/launcher/runningInstance.ts";
import { openWindows, type Windows } from "../host/launcher/windows.ts";
import { launchAddress } from "../host/server/guard.ts";

const SAME_PRESS_MS = 300;
/** Windows in which nothing would be lost have answered by then. */
const PATIENCE_MS = 1_000;
/** The exit code that asks for a new start, as `scripts/run.mjs` knows it. */
const START_ANEW = 75;
/** The first word of `scripts/run.mjs`; without it nobody could start Norvane anew. */
const keptSecret = process.connected ? ((await once(process, "message")) as [string])[0] : undefined;

surviveLostOutput();
const settings = process.env;
const dataDir = dataFolder(settings);
const wantsWindow = !process.argv.includes("--no-window") && hasScreen();
// without a window it still prints, and draws what agents look at
const browser = findBrowser(settings);
let programs: Programs | null = null;
let windows: Windows | null = null;
/** The announcement by which other starts find this one. */
let announced: Awaited<ReturnType<typeof announceInstance>> | null = null;
let isEnding = false;
/** When the windows were asked whether all may end; 0 when nobody waits for them. */
let askedAt = 0;

process.on("SIGTERM", () => end(0));
// Ctrl+C, and the end of the terminal
for (const signal of ["SIGINT", "SIGHUP"] as const) process.on(signal, endIfWindowsAgree);
try {
  makeDataFolder(dataDir);
  const running = (await showRunningInstance(dataDir)) ?? (await startUnlessAnotherDoes());
  if (running) leaveTo(running);
} catch (error) {
  console.error(
    isDiskFull(error)
      ? `The disk with Norvane's data (${dataDir}) is full. Free some space, then start Norvane again.`
      : messageOf(error),
  );
  process.exit(1);
}

/** Of two starts at once the second waits for the first, and answers how it shows itself. */
async function startUnlessAnotherDoes(): Promise<Shown | null> {
  if (!settings.NORVANE_PAGES_DIR) {
    await buildPagesWhenNeeded();
    settings.NORVANE_PAGES_DIR = await keepPages();
  }
  const work = async () => {
    const running = await showRunningInstance(dataDir);
    if (!running) await start();
    return running;
  };
  return locked("start", work, dataDir);
}

async function start() {
  if (settings.NORVANE_BACKEND_OF) {
    settings.NORVANE_BACKEND_OF = resolve(settings.NORVANE_BACKEND_OF);
    settings.NORVANE_API_BASE_URL = await findBackend(settings.NORVANE_BACKEND_OF);
  }
  const options = {
    dataDir,
    port: Number(settings.NORVANE_PORT || SETTINGS.NORVANE_PORT),
    backendPort: settings.NORVANE_API_BASE_URL
      ? null
      : Number(settings.NORVANE_BACKEND_PORT || SETTINGS.NORVANE_BACKEND_PORT),
    environment: { ...settings, ...(browser && { NORVANE_BROWSER: browser }) },
    hasWindows: wantsWindow && browser !== null,
    keptSecret,
    onRequest: answerHost,
  };
  await requirePorts(options);

  const starting = startPrograms(options);
  const opening = wantsWindow && browser ? openWindowsOrSayWhy(browser, starting) : null;
  programs = await starting;
  programs.failed.catch((error: Error) => {
    console.error(error.message);
    return end(1);
  });

  windows = await opening;
  if (isEnding) return;
  announced = await announceInstance(dataDir, { ...programs, hasWindow: windows !== null });
  if (windows) {
    console.log("Norvane is open in its window. Close it, or press Ctrl+C, to end Norvane.");
    return;
  }
  if (wantsWindow && !browser) {
    console.log("No Chromium, Chrome or Edge was found for the window; NORVANE_BROWSER can name one.");
    if (process.platform === "darwin") console.log("Open this address in Firefox: Safari can't.");
  }
  printAddress(programs);
}

/**
 * Ctrl+C asks the windows first, where somebody may have unsaved work, and waits for them. The second one ends Norvane at
 * once.
 */
function endIfWindowsAgree() {
  const now = Date.now();
  // with `npm start` each Ctrl+C comes twice, from the terminal and from the program that stands between
  if (now - askedAt < SAME_PRESS_MS) return;
  if (!programs || askedAt > 0) return void end(0);
  askedAt = now;
  programs.ask({ type: "may-end" });
  setTimeout(() => {
    if (askedAt === now && !isEnding)
      console.log("Norvane asks about your work in its window. Press Ctrl+C again to end it at once.");
  }, PATIENCE_MS);
}

function hearWindows(mayEnd: boolean) {
  if (mayEnd) return void end(0);
  askedAt = 0;
  console.log("Norvane goes on.");
}

async function end(code: number) {
  if (isEnding) return;
  isEnding = true;
  setTimeout(() => process.exit(code), END_PATIENCE_MS);
  try {
    await announced?.leave();
    await windows?.close();
    await programs?.stop();
    await announced?.withdraw();
  } catch (error) {
    console.error("[start]", error);
  }
  process.exit(code);
}

/** Norvane also works without a window of its own, in any browser. */
async function openWindowsOrSayWhy(browser: string, starting: Promise<Programs>): Promise<Windows | null> {
  // the start itself says why it failed
  const doorway = starting.catch(() => new Promise<never>(() => {}));
  try {
    const profile = join(dataDir, "browser");
    return await openWindows({ browser, doorway, profile, onAllClosed: () => end(0) });
  } catch (error) {
    if (!isEnding) console.error(messageOf(error));
    return null;
  }
}

function printAddress(programs: Programs) {
  console.log(`Norvane is open at ${launchAddress(programs)}`);
  console.log("This address works once. The same command again gives another one, Ctrl+C ends Norvane.");
}

function leaveTo(running: Shown): never {
  console.log(ALREADY_RUNS[running]);
  process.exit(0);
}

function answerHost(request: HostRequest) {
  if (request.type === "may-end") return hearWindows(request.mayEnd);
  if (request.type === "restart") return void end(START_ANEW);
  if (request.type === "started-again" && !windows) return void (programs && printAddress(programs));
  const answered = request.type === "open-window" ? windows?.open(request.path) : windows?.show();
  Promise.resolve(answered).catch((error) => console.error("[windows]", error));
}

function hasScreen(): boolean {
  return process.platform !== "linux" || Boolean(settings.DISPLAY || settings.WAYLAND_DISPLAY);
}
