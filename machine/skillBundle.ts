import { createHash } from "node:crypto";

export const sha256 = (content: Uint8Array | string): string =>
  createHash("sha256").update(content).digest("hex");

/** The same for the same files under the same names, in whatever order they come: by it a skill's text is known. */
export function bundleHashOf(files: readonly { path: string; sha256: string }[]): string {
  const lines = files.map(({ path, sha256 }) => `${path}\n${sha256}\n`);
  return sha256(lines.sort().join(""));
}
