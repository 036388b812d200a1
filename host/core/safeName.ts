import { createHash } from "node:crypto";

const MAX_LENGTH = 80;
/** Separators, what some systems refuse, and control characters. */
const UNSAFE = /[<>:"/\\|?*\p{Cc}]/gu;
/** Names that Windows keeps for devices, whatever the ending. */
const RESERVED = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i;

/**
 * The name as one step of a path, on every system. A name that had to change gets a mark of its own, so that
 * "A/B" and "A:B" don't end in one folder.
 */
export function safeName(name: string): string {
  const trimmed = name.trim().normalize("NFC");
  const safe = Array.from(trimmed.replace(UNSAFE, "_"))
    .slice(0, MAX_LENGTH)
    .join("")
    .replace(/[. ]+$/, "");
  if (safe === trimmed && safe && !RESERVED.test(safe) && !safe.startsWith(".")) return safe;
  const mark = createHash("sha256").update(trimmed).digest("hex").slice(0, 6);
  return `${safe.replace(/^\.+/, "") || "_"}-${mark}`.replace(RESERVED, "_$1$2");
}
