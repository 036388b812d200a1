import { settleUnsavedWork } from "#src/shell/dirtyExitConfirm.ts";
import { listUnsavedResources } from "#src/shell/unsavedResources.ts";

const holders: ((path: string) => number)[] = [];

/** Lets those who show files say in how many places they have one open, also out of sight. */
export function registerFileHolder(count: (path: string) => number): void {
  holders.push(count);
}

/** In how many places a file is open. */
export const countPlaces = (path: string): number => holders.reduce((sum, count) => sum + count(path), 0);

/** Asks before a place closes that shows a file; false says that it stays. */
export const mayCloseFile = (path: string): Promise<boolean> => mayCloseFiles(new Map([[path, 1]]));

/**
 * Asks before places close that show files; it is given in how many of them each one is. The person is asked once,
 * about all unsaved words that would be in sight nowhere else; false says that everything stays.
 */
export async function mayCloseFiles(closing: ReadonlyMap<string, number>): Promise<boolean> {
  const resources = listUnsavedResources().filter(({ type, id }) => {
    const count = type === "file" ? closing.get(id) : undefined;
    return count !== undefined && countPlaces(id) <= count;
  });
  return resources.length === 0 || (await settleUnsavedWork({ resources, reason: "tab-close" })) !== "cancel";
}
