/**
 * Folders of other computers on Windows, as "\\server\share". Whoever looks at one sends that computer the person's
 * sign-in. So nothing there is looked up before the person has opened it: until then its text must do.
 */
const opened = new Set<string>();

const SHARE = /^[\\/]{2}(?![?.][\\/][a-z]:)[^\\/]+(?:[\\/]+[^\\/]+)?/i;
/** The same in other words. */
const LONG = /^[\\/]{2}[?.][\\/]UNC(?=[\\/])/i;

/** The network share of a path; nothing for one on this computer. */
export const shareIn = (path: string): string | undefined =>
  SHARE.exec(path.replace(LONG, "\\"))?.[0]
    .replace(/[\\/]+/g, "\\")
    .toLowerCase();

/** The person wants to work there. */
export function openShare(path: string) {
  const share = shareIn(path);
  if (share) opened.add(share);
}

export function isClosedShare(path: string): boolean {
  const share = process.platform === "win32" ? shareIn(path) : undefined;
  return share !== undefined && !opened.has(share);
}
