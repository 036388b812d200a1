import { norvane, readThroughRestart } from "#src/bridge/host.ts";
import { createLogger } from "./log.ts";

const log = createLogger("ApiAdapter");

/** The stored access token; nothing when nobody is signed in or it can't be read. */
export async function getApiAccessToken(): Promise<string | null> {
  try {
    const answer = await readThroughRestart(async () => norvane()?.auth?.getAccessToken?.());
    return (answer?.success && answer.token) || null;
  } catch (error) {
    log.error("Failed to get access token:", error);
    return null;
  }
}
