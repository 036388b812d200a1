import { STORAGE } from "#protocol/api/storage.ts";
import { type createOwnRequests, BackendRefusal } from "./ownRequests.ts";

/** How long to wait for a new address where an earlier one may still do. */
const PATIENCE_MS = 1_500;

/**
 * Finds addresses where pages may read stored files. While the server doesn't answer, the last one counts: what was read
 * there, the browser still has, so that a show goes on with its pictures where there is no network.
 */
export function createStoredFiles(
  { call }: Pick<ReturnType<typeof createOwnRequests>, "call">,
  accountId: () => Promise<string>,
) {
  const known = new Map<string, string>();
  return async (fileId: string): Promise<string> => {
    const person = await accountId();
    const key = `${person}/${fileId}`;
    const before = known.get(key);
    const found = call(person, STORAGE.FILE(fileId), { method: "GET" }).then(
      ({ access_url: address }) => {
        known.set(key, address);
        return address;
      },
      (error: unknown) => {
        const isRefused = error instanceof BackendRefusal && error.status < 500;
        if (isRefused) known.delete(key);
        if (isRefused || !before) throw error;
        return before;
      },
    );
    if (!before) return found;
    const { promise: late, resolve } = Promise.withResolvers<string>();
    const timer = setTimeout(() => resolve(before), PATIENCE_MS);
    return Promise.race([found, late]).finally(() => clearTimeout(timer));
  };
}
