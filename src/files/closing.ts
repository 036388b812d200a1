import { settleUnsavedWork } from "#src/shell/dirtyExitConfirm.ts";
import { listUnsavedResources } from "#src/shell/unsavedResources.ts";

const holders: ((path: string) => number)[] = [];

/** Whoever shows files says in how many places it has one open, also out of sight. */
export function registerFileHolder(count: (path: string) => number): void {
  holders.push(count);
}

/** In how many places it is open. */
export const countPlaces = (path: string): number => holders.reduce((sum, count) => sum + count(path), 0);

/**
 * Before one of the places closes that show a file, or several at once. The person is asked about unsaved words in the
 * last one; false says that it stays.
 */
export async function mayCloseFile(path: string, closing = 1): Promise<boolean> {
  const unsaved = listUnsavedResources().find(({ type, id }) => type === "file" && id === path);
  if (!unsaved || countPlaces(path) > closing) return true;
  return (await settleUnsavedWork({ resources: [unsaved], reason: "tab-close" })) !== "cancel";
}
