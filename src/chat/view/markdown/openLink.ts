import { norvane } from "#src/bridge/host.ts";

/** Web pages open in the person's own browser. Whatever else a text calls a link opens nothing. */
export function openChatLink(address: string): void {
  const url = URL.parse(address);
  if (url?.protocol === "https:" || url?.protocol === "http:") void norvane()?.openExternal?.(url.href);
}
