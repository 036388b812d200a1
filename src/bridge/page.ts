/**
 * The bridge's script. It runs before every other script of a page and leaves `Norvane` and `rawChannels` on
 * the window. The build makes one classic script of it; no other module imports this file.
 */
import type { PageStart } from "#protocol/host/environment.ts";
import { HOST_PATHS } from "#protocol/host/messages.ts";
import { silenceBrowserKeys } from "./script/browserKeys.ts";
import { createBridge, createRawChannels } from "./script/bridge.ts";
import { connectToHost } from "./script/connection.ts";

const start = (window as { __norvaneStart?: PageStart }).__norvaneStart;
if (start) {
  const connection = connectToHost(`ws://${location.host}${HOST_PATHS.BRIDGE}`, {
    onSilence: leaveWhenRefused,
  });
  window.__norvaneEnvironment = start.environment;
  window.Norvane = createBridge({ connection, start, window, isDevelopment: import.meta.env.DEV });
  window.rawChannels = createRawChannels(connection);
  silenceBrowserKeys(window, start.platform);
  if (import.meta.env.DEV) connection.listen("pages:changed", () => location.reload());
}

/**
 * A page that outlived its host's end in some browser can't open the next one's bridge. Loaded again, it says why
 * and what to do.
 */
async function leaveWhenRefused() {
  const answer = await fetch("/", { method: "HEAD", cache: "no-store" }).catch(() => null);
  if (answer?.status === 403) location.reload();
}
