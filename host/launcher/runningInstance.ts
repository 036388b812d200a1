import { rm } from "node:fs/promises";
import { request } from "node:http";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { HOST_PATHS } from "#protocol/host/messages.ts";
import { PAGES_HOST } from "#protocol/settings.ts";
import { readJson, writePrivately } from "../core/files.ts";
import { cookieName, launchAddress } from "../server/guard.ts";

interface RunningInstance {
  port: number;
  secret: string;
  /** False when somebody opens the pages in a browser of their own. */
  hasWindow: boolean;
}

const fileIn = (dataDir: string) => join(dataDir, "host", "running.json");

/** Lets a second start find this one. Answers the function that withdraws it. */
export async function announceInstance(dataDir: string, { port, secret, hasWindow }: RunningInstance) {
  await writePrivately(fileIn(dataDir), { port, secret, hasWindow });
  return () => rm(fileIn(dataDir), { force: true });
}

/**
 * Brings the window of a Norvane that already runs on this data to the front. Answers where the pages can be
 * opened when it has no window, and nothing when none runs.
 */
export async function showRunningInstance(dataDir: string): Promise<"shown" | { address: string } | null> {
  const running = await readJson<RunningInstance>(fileIn(dataDir));
  if (!running || !(await askToShow(running))) return null;
  return running.hasWindow ? "shown" : { address: launchAddress(running.secret, running.port) };
}

/** As `showRunningInstance`, for an instance that is just starting. */
export async function showStartingInstance(dataDir: string, patienceMs: number) {
  for (const deadline = Date.now() + patienceMs; Date.now() < deadline; await sleep(200)) {
    const running = await showRunningInstance(dataDir);
    if (running) return running;
  }
  return null;
}

/** False when nobody is there who knows the secret. */
function askToShow({ port, secret }: RunningInstance): Promise<boolean> {
  const headers = { host: `${PAGES_HOST}:${port}`, cookie: `${cookieName(port)}=${secret}` };
  return new Promise((resolve) => {
    request({ host: "127.0.0.1", port, path: HOST_PATHS.SHOW_WINDOW, method: "POST", headers, agent: false })
      .on("response", (response) => resolve(response.resume().statusCode === 204))
      .on("error", () => resolve(false))
      .end();
  });
}
