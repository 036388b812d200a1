import { PAGES_HOST } from "#protocol/settings.ts";

const LOOPBACK_NAMES = new Set(["127.0.0.1", "localhost", "[::1]", PAGES_HOST]);

/**
 * Whether a `Host` header names this machine. Any web page can point a name of its own at 127.0.0.1 and then
 * read the answers as its own origin's; the header still tells.
 */
export const isLoopbackHost = (host: string | undefined) => hostNameOf(`http://${host}`) !== undefined;

/** Whether an `Origin` is a page served by this machine, as the host's windows are. */
export const isLoopbackOrigin = (origin: string) =>
  origin.startsWith("http://") && hostNameOf(origin) !== undefined;

function hostNameOf(address: string): string | undefined {
  const name = URL.parse(address)?.hostname ?? "";
  return LOOPBACK_NAMES.has(name) ? name : undefined;
}
