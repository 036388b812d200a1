import { readFile, stat } from "node:fs/promises";
import { SYSTEM } from "#protocol/api/system.ts";
import { mediaTypeOf } from "#protocol/mediaTypes.ts";
import type { BackendPart } from "../core/backend.ts";
import { answer } from "../core/http.ts";

/** Far more than a code needs. Every window gets the whole. */
const LARGEST_BYTES = 1_000_000;

/** How people reach whoever runs this backend for them: by the code on the picture at this path. */
export const support =
  (path: string | undefined): BackendPart =>
  ({ api, sessions }) => {
    const picture = path ? readPicture(path) : null;
    api.get(SYSTEM.SUPPORT, async (c) => {
      sessions.signedIn(c.req);
      return answer<typeof SYSTEM.SUPPORT>(c, { picture: await picture });
    });
  };

/**
 * Reads a picture as an address that a window can draw. One that can't be used is said, and keeps nobody from their
 * work.
 */
async function readPicture(path: string): Promise<string | null> {
  try {
    const type = mediaTypeOf(path);
    if (!type.startsWith("image/")) throw new Error("it is no picture");
    if ((await stat(path)).size > LARGEST_BYTES) throw new Error("it is larger than 1 MB");
    return `data:${type};base64,${await readFile(path, "base64")}`;
  } catch (error) {
    console.error(`Nobody is offered support, as "${path}" can't be used: ${(error as Error).message}`);
    return null;
  }
}
