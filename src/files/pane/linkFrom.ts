import { isAbsolutePath } from "#src/services/paths.ts";

/** Where a link in a file leads: a way without a beginning starts in the file's own folder. */
export function linkFrom(path: string | undefined, address: string): string {
  const hasBeginning = isAbsolutePath(address) || /^[a-z][a-z\d+.-]+:/i.test(address);
  if (!path || hasBeginning) return address;
  return `${path.slice(0, path.lastIndexOf("/"))}/${address}`;
}
