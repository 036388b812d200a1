import { norvane } from "#src/bridge/host.ts";
import { openTab } from "#src/shell/openTab.ts";

/** Whether web pages can show in tabs. Where no browser can draw them for us, they open in the person's own one. */
export const canShowWebPages = (): boolean => norvane()?.browserView !== undefined;

export const isWebAddress = (address: string): boolean => /^https?:\/\//i.test(address);

/** Agents and people also write "www.example.com" and "localhost:3000". */
export const withScheme = (link: string): string =>
  link.replace(/^www\.(?=[^\s/]+\.)/i, "https://$&").replace(/^localhost(?=[:/]|$)/i, "http://$&");

interface WebTabOptions {
  silent?: boolean;
  /** A browser session that an agent has begun, by its name. */
  session?: string | undefined;
  /** The page's id, where it exists already: another one has opened it. */
  id?: string;
}

/** Opens a web page as a tab; an empty address waits for the person's. Answers the tab's id. */
export function openWebTab(
  scopeKey: string,
  url: string,
  { silent = false, session, id }: WebTabOptions = {},
): string {
  const tabId = id ?? crypto.randomUUID();
  const meta = { url, ...(session && { session }), ...(id && { isBegun: true }) };
  openTab(scopeKey, { type: "kivweb", id: tabId, silent, meta });
  return tabId;
}
