// `npm start`: builds the pages when they changed, starts backend and host, and opens the window. It runs until
// the window is closed or Ctrl+C is pressed, and ends whatever it started.
//
//   --no-window   only prints the address, for tests and other browsers
import { join } from "node:path";
import { SETTINGS } from "#protocol/settings.ts";
import { messageOf } from "../host/core/failure.ts";
import { buildPagesWhenNeeded } from "../host/launcher/buildPages.ts";
import { dataFolder, makeDataFolder } from "../host/launcher/dataFolder.ts";
import { findBrowser } from "../host/launcher/findBrowser.ts";
import { type HostRequest, type Programs, startPrograms } from "../host/launcher/programs.ts";
import {
  announceInstance,
  showRunningInstance,
  showStartingInstance,
} from "../host/launcher/runningInstance.ts";
import { openWindows, type Windows } from "../host/launcher/windows.ts";
import { launchAddress } from "../host/server/guard.ts";

/** How long another start may take to answer that was begun a moment before this one. */
const OTHER_START_MS = 2_000;
/** Longer than browser, host and backend may take to end; whoever hangs then ends with this program. */
const END_PATIENCE_MS = 15_000;

const settings = process.env;
const dataDir = dataFolder(settings);
const wantsWindow = !process.argv.includes("--no-window") && hasScreen();
const browser = wantsWindow ? findBrowser(settings) : null;
let programs: Programs | null = null;
let windows: Windows | null = null;
/** Also while it is still opening. */
let hasWindow = browser !== null;

try {
  makeDataFolder(dataDir);
  const running = await showRunningInstance(dataDir);
  if (running) leaveTo(running);
  if (!settings.NORVANE_PAGES_DIR) await buildPagesWhenNeeded();
  programs = await startProgramsOrLeave();
  await run(programs);
} catch (error) {
  console.error(messageOf(error));
  process.exit(1);
}

async function startProgramsOrLeave(): Promise<Programs> {
  try {
    return await startPrograms({
      dataDir,
      port: Number(settings.NORVANE_PORT || SETTINGS.NORVANE_PORT),
      backendPort: settings.NORVANE_API_BASE_URL
        ? null
        : Number(settings.NORVANE_BACKEND_PORT || SETTINGS.NORVANE_BACKEND_PORT),
      environment: settings,
      hasWindows: browser !== null,
      onRequest: answerHost,
    });
  } catch (error) {
    const running = await showStartingInstance(dataDir, OTHER_START_MS);
    if (running) leaveTo(running);
    throw error;
  }
}

async function run(programs: Programs) {
  let withdraw = async () => {};
  let isEnding = false;
  const end = async (code: number) => {
    if (isEnding) return;
    isEnding = true;
    setTimeout(() => process.exit(code), END_PATIENCE_MS);
    try {
      await withdraw();
      await windows?.close();
      await programs.stop();
    } catch (error) {
      console.error("[start]", error);
    }
    process.exit(code);
  };
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => end(0));
  programs.failed.catch((error: Error) => {
    console.error(error.message);
    return end(1);
  });

  withdraw = await announceInstance(dataDir, { ...programs, hasWindow });
  if (browser) windows = await openWindowsOrSayWhy(browser, programs, () => end(0));
  if (windows) {
    console.log("Norvane is open in its window. Close it, or press Ctrl+C, to end Norvane.");
    return;
  }
  if (hasWindow) {
    hasWindow = false;
    await announceInstance(dataDir, { ...programs, hasWindow });
  }
  if (wantsWindow && !browser) {
    console.log("No Chromium, Chrome or Edge was found for the window; NORVANE_BROWSER can name one.");
  }
  printAddress(programs);
}

/** Norvane also works without a window of its own, in any browser. */
async function openWindowsOrSayWhy(browser: string, doorway: Programs, onAllClosed: () => void) {
  try {
    return await openWindows({ browser, doorway, profile: join(dataDir, "browser"), onAllClosed });
  } catch (error) {
    console.error(messageOf(error));
    return null;
  }
}

function printAddress(programs: Programs) {
  console.log(`Norvane is open at ${launchAddress(programs)}`);
  console.log("This address works once. Run `npm start` again for another one, Ctrl+C ends Norvane.");
}

function leaveTo(running: "shown" | "printed"): never {
  console.log(
    running === "shown"
      ? "Norvane already runs."
      : "Norvane already runs. The terminal in which it was started now shows a new address.",
  );
  process.exit(0);
}

function answerHost(request: HostRequest) {
  if (request.type === "started-again" && !hasWindow) return void (programs && printAddress(programs));
  const answered = request.type === "open-window" ? windows?.open(request.path) : windows?.show();
  Promise.resolve(answered).catch((error) => console.error("[windows]", error));
}

function hasScreen(): boolean {
  return process.platform !== "linux" || Boolean(settings.DISPLAY || settings.WAYLAND_DISPLAY);
}
