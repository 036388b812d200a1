import { rm } from "node:fs/promises";
import { request } from "node:http";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { HOST_PATHS } from "#protocol/host/messages.ts";
import { errorCode } from "../core/failure.ts";
import { readJson, writePrivately } from "../core/files.ts";
import { showKey } from "../server/guard.ts";
import { isAnswering } from "./programs.ts";

interface RunningInstance {
  port: number;
  /** The backend's port; nothing when the instance uses that of another one. */
  backendPort: number | null;
  /** Shows the window. What opens the pages is kept from files: every program of this user can read those. */
  key: string;
  /** False when somebody opens the pages in a browser of their own. */
  hasWindow: boolean;
  /** The id of the program that is ending: until it has gone, nobody else may use these data and ports. */
  ending?: number;
}

const fileIn = (dataDir: string) => join(dataDir, "host", "running.json");

/** A busy one has answered by then; one that hangs would keep each new start waiting for ever. */
const PATIENCE_MS = 15_000;
/** Longer than browser, host and backend may take to end; whatever hangs then ends with its launcher. */
export const END_PATIENCE_MS = 15_000;
const LOOK_MS = 50;

/** How a running Norvane answers a second start. */
export type Shown = "shown" | "printed";

export const ALREADY_RUNS: Record<Shown, string> = {
  shown: "Norvane already runs.",
  printed: "Norvane already runs. The terminal in which it was started now shows a new address.",
};

/** Lets a second start find this one, until `leave`, and wait for its end, until `withdraw`. */
export async function announceInstance(
  dataDir: string,
  { port, backendPort, secret, hasWindow }: Omit<RunningInstance, "key"> & { secret: string },
) {
  const instance: RunningInstance = { port, backendPort, key: showKey(secret), hasWindow };
  await writePrivately(fileIn(dataDir), instance);
  return {
    leave: () => writePrivately(fileIn(dataDir), { ...instance, ending: process.pid }),
    withdraw: () => rm(fileIn(dataDir), { force: true }),
  };
}

/** Finds the instance that runs on these data, once any other has ended. */
async function findInstance(dataDir: string): Promise<RunningInstance | null> {
  for (const waitsUntil = Date.now() + END_PATIENCE_MS; ; await delay(LOOK_MS)) {
    const found = await readJson<RunningInstance>(fileIn(dataDir));
    if (!found?.ending) return found;
    if (!isAlive(found.ending) || Date.now() > waitsUntil) return null;
  }
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return errorCode(error) === "EPERM";
  }
}

/**
 * Brings the window of a Norvane that already runs on this data to the front. One without a window prints a new
 * address where it was started. Answers nothing when none runs, and fails in words when it doesn't react.
 */
export async function showRunningInstance(dataDir: string, patience = PATIENCE_MS): Promise<Shown | null> {
  const running = await findInstance(dataDir);
  if (!running || !(await askToShow(running, patience))) return null;
  return running.hasWindow ? "shown" : "printed";
}

/** The API of the backend that serves this data, for a second installation. Fails in words when none runs. */
export async function findBackend(dataDir: string): Promise<string> {
  const running = await readJson<RunningInstance>(fileIn(dataDir)).catch((error) => {
    throw new Error(
      `The data in ${dataDir} belong to another user of this computer (${errorCode(error)}). ` +
        "A backend can be shared only between folders of one user.",
      { cause: error },
    );
  });
  const port = running?.backendPort;
  if (port && (await isAnswering(port))) return `http://127.0.0.1:${port}/api`;
  throw new Error(`No Norvane with a backend of its own runs on the data in ${dataDir}. Start it first.`);
}

/**
 * Asks the running Norvane to show itself; false when nobody is there who knows the key. A stranger may listen there by
 * now.
 */
function askToShow({ port, key }: RunningInstance, timeout: number): Promise<boolean> {
  const headers = { authorization: `Bearer ${key}` };
  const path = HOST_PATHS.SHOW_WINDOW;
  return new Promise((resolve, reject) => {
    const asking = request({ host: "127.0.0.1", port, path, method: "POST", headers, agent: false, timeout })
      .on("response", (response) => resolve(response.resume().statusCode === 204))
      .on("error", () => resolve(false))
      .on("timeout", () => {
        // two at once on the same data would damage it
        reject(
          new Error(`Norvane already runs, but doesn't react (port ${port}). End it, then start it again.`),
        );
        asking.destroy();
      });
    asking.end();
  });
}
