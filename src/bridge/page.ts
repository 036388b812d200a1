/**
 * The bridge's script. It runs before every other script of a page and leaves `Norvane` and `rawChannels` on
 * the window. The build makes one classic script of it; no other module imports this file.
 */
import type { PageStart } from "#protocol/host/environment.ts";
import { HOST_PATHS, PAGE_KEY } from "#protocol/host/messages.ts";
import { silenceBrowserKeys } from "./script/browserKeys.ts";
import { createBridge, createRawChannels } from "./script/bridge.ts";
import { connectToHost } from "./script/connection.ts";
import { takePageKey } from "./script/pageKey.ts";

const start = (window as { __norvaneStart?: PageStart }).__norvaneStart;
if (start) {
  const pageKey = takePageKey(window);
  const connection = connectToHost(`ws://${location.host}${HOST_PATHS.BRIDGE}`, {
    pageKey,
    onSilence: () => leaveWhenRefused(pageKey()),
  });
  window.__norvaneEnvironment = start.environment;
  window.Norvane = createBridge({ connection, start, window, isDevelopment: import.meta.env.DEV });
  window.rawChannels = createRawChannels(connection);
  silenceBrowserKeys(window, start.platform);
  if (import.meta.env.DEV) connection.listen("pages:changed", () => location.reload());
}

/**
 * A page that outlived its host's end in some browser can't open the next one's bridge, nor can one that has lost its
 * key. The person is told why, and what to do.
 */
async function leaveWhenRefused(key: string) {
  const headers = { [PAGE_KEY.HEADER]: key };
  const answer = await fetch(HOST_PATHS.REPLY, { method: "POST", headers }).catch(() => null);
  if (answer?.status === 403) location.replace(HOST_PATHS.REFUSED);
}
