import { fileNameOf } from "#src/services/paths.ts";

/** Files that came with a message lie under names that no other has, as "attachments/1b35b1e2-lease.pdf". */
const OWN_MARK = /^(.*\/)?attachments\/[\da-f]{8}-(?=.)/;

/** What people call a file that an agent names by its path. */
export const nameOfFile = (path: string): string => fileNameOf(path.replace(OWN_MARK, "")) || path;
