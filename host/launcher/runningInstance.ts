import { rm } from "node:fs/promises";
import { request } from "node:http";
import { join } from "node:path";
import { HOST_PATHS } from "#protocol/host/messages.ts";
import { readJson, writePrivately } from "../core/files.ts";
import { showKey } from "../server/guard.ts";

interface RunningInstance {
  port: number;
  /** Shows the window. What opens the pages is kept from files: every program of this user can read those. */
  key: string;
  /** False when somebody opens the pages in a browser of their own. */
  hasWindow: boolean;
}

const fileIn = (dataDir: string) => join(dataDir, "host", "running.json");

/** How a running Norvane answers a second start. */
export type Shown = "shown" | "printed";

/** Lets a second start find this one. Answers the function that withdraws it. */
export async function announceInstance(
  dataDir: string,
  { port, secret, hasWindow }: { port: number; secret: string; hasWindow: boolean },
) {
  await writePrivately(fileIn(dataDir), { port, key: showKey(secret), hasWindow } satisfies RunningInstance);
  return () => rm(fileIn(dataDir), { force: true });
}

/**
 * Brings the window of a Norvane that already runs on this data to the front. One without a window prints a new
 * address where it was started. Answers nothing when none runs.
 */
export async function showRunningInstance(dataDir: string): Promise<Shown | null> {
  const running = await readJson<RunningInstance>(fileIn(dataDir));
  if (!running || !(await askToShow(running))) return null;
  return running.hasWindow ? "shown" : "printed";
}

/** False when nobody is there who knows the key. A stranger may listen there by now: the pages' name isn't said. */
function askToShow({ port, key }: RunningInstance): Promise<boolean> {
  const headers = { authorization: `Bearer ${key}` };
  return new Promise((resolve) => {
    request({ host: "127.0.0.1", port, path: HOST_PATHS.SHOW_WINDOW, method: "POST", headers, agent: false })
      .on("response", (response) => resolve(response.resume().statusCode === 204))
      .on("error", () => resolve(false))
      .end();
  });
}
