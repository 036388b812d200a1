import type { IncomingMessage, ServerResponse } from "node:http";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { frameHeaders, originsIn } from "#machine/frameHeaders.ts";
import { HARMLESS, lengthHeaders, rangeOf } from "#machine/servedFile.ts";
import { CONTENT_PATHS, FRAME_SCRIPT, type FrameKind } from "#protocol/host/content.ts";
import { decodeName } from "#protocol/diskNames.ts";
import { mediaTypeOf, siteTypeOf } from "#protocol/mediaTypes.ts";
import { errorCode } from "../core/failure.ts";
import type { Place } from "../files/grants.ts";
import { withFile } from "../files/inside.ts";
import { framePage, HAND_ON_KEYS } from "./framePage.ts";
import { isSame } from "./guard.ts";

export interface ContentOptions {
  /** The server's name and port. */
  host: string;
  pagesOrigin: string;
  /** The built pages. */
  pagesDir: string;
  /** The key of files, known to our pages alone. */
  filesKey: string;
  frameOrigins: readonly string[];
  /** The place of a file that Norvane may read for whoever is signed in. */
  findFile(path: string, organizationId: string | null): Promise<Place | null>;
  findInSite(key: string, path: string): Promise<Place | null>;
  /** An address where a page may read a stored file for a while. */
  findStored(fileId: string): Promise<string>;
}

const KINDS: readonly string[] = ["closed", "web", "docx"] satisfies FrameKind[];

/**
 * What is served under the second name: frames for the content of others, and the person's own files, to be drawn and
 * played where they lie. It takes no cookie, so that nothing there can pass for one of our pages.
 */
export function createContent(options: ContentOptions) {
  const { host, pagesOrigin, filesKey } = options;

  return {
    isAddressedTo: ({ headers }: IncomingMessage) => headers.host === host,

    async answer(request: IncomingMessage, response: ServerResponse) {
      const { pathname, searchParams } = new URL(request.url ?? "/", `http://${host}`);
      const [, area = "", first = "", ...rest] = pathname.split("/");
      const at = `/${area}/`;
      const isReading = request.method === "GET" || request.method === "HEAD";
      if (isReading && at === CONTENT_PATHS.FRAME && KINDS.includes(first))
        return sendFrame(first as FrameKind, originsIn(searchParams.getAll("show")), response);
      if (isReading && pathname === `/${FRAME_SCRIPT}`) return sendScript(response);
      if (isReading && at === CONTENT_PATHS.SITE)
        return searchParams.has("page")
          ? sendFrame("web", originsIn(searchParams.getAll("show")), response, `${at}${first}/`)
          : sendOfSite(first, pathFrom(rest), request, response);
      if (!isReading || !isSame(first, filesKey)) return void response.writeHead(404).end();
      if (at === CONTENT_PATHS.FILE)
        return sendFile(pathFrom(rest), searchParams.get("in"), request, response);
      if (at === CONTENT_PATHS.STORED) return sendStored(rest.join("/"), response);
      response.writeHead(404).end();
    },
  };

  function sendFrame(kind: FrameKind, shown: string[], response: ServerResponse, site?: string) {
    const { frameOrigins } = options;
    const origin = `http://${host}`;
    const beside = site && { site: `${origin}${site}` };
    const headers = frameHeaders({ kind, origin, pagesOrigin, frameOrigins, shown, ...beside });
    response.writeHead(200, headers).end(framePage(kind));
  }

  async function sendScript(response: ServerResponse) {
    const script = await readFile(join(options.pagesDir, FRAME_SCRIPT), "utf8").catch(() => null);
    if (!script) return void response.writeHead(404).end();
    const headers = { "Content-Type": "text/javascript; charset=utf-8", "Cache-Control": "no-cache" };
    response.writeHead(200, { ...headers, "Cross-Origin-Resource-Policy": "cross-origin" });
    response.end(`${HAND_ON_KEYS}\n${script}`);
  }

  async function sendFile(
    path: string | null,
    organizationId: string | null,
    request: IncomingMessage,
    response: ServerResponse,
  ) {
    const place = path && (await options.findFile(path, organizationId).catch(() => null));
    await send(place, request, response, {
      ...READABLE_BY(pagesOrigin),
      "Content-Type": (place && mediaTypeOf(place.path)) || "application/octet-stream",
    });
  }

  /** Sends a file of a site. Its pages have no origin, so that everybody may read it who knows the key. */
  async function sendOfSite(
    key: string,
    path: string | null,
    request: IncomingMessage,
    response: ServerResponse,
  ) {
    const place = path && (await options.findInSite(key, path).catch(() => null));
    await send(place, request, response, {
      ...READABLE_BY("*"),
      "Content-Type": (place && siteTypeOf(place.path)) || "application/octet-stream",
    });
  }

  async function send(
    place: Place | "" | null,
    { method, headers }: IncomingMessage,
    response: ServerResponse,
    own: Record<string, string>,
  ) {
    if (!place) return void response.writeHead(404).end();
    try {
      await withFile(place.root, place.path, async (file, size) => {
        const range = rangeOf(headers.range, size);
        response.writeHead(range ? 206 : 200, {
          ...HARMLESS,
          ...lengthHeaders(size, range),
          ...own,
          "Cache-Control": "no-store",
        });
        if (method === "HEAD" || size === 0) return void response.end();
        await pipeline(file.createReadStream({ ...range, autoClose: false }), response);
      });
    } catch (error) {
      if (!response.headersSent) return void response.writeHead(404).end();
      // players leave as soon as they know enough
      if (errorCode(error) !== "ERR_STREAM_PREMATURE_CLOSE") throw error;
    }
  }

  async function sendStored(fileId: string, response: ServerResponse) {
    const address = await options.findStored(fileId).catch(() => null);
    if (!address) return void response.writeHead(404).end();
    response.writeHead(302, { Location: address, "Cache-Control": "no-store", ...READABLE_BY(pagesOrigin) });
    response.end();
  }
}

/** Headers by which scripts may read a file, as those that draw PDFs. */
const READABLE_BY = (origin: string) => ({
  "Access-Control-Allow-Origin": origin,
  "Access-Control-Expose-Headers": "Accept-Ranges, Content-Length, Content-Range",
});

/** The path in an address; nothing for one that can't be read. */
function pathFrom(steps: readonly string[]): string | null {
  try {
    return steps.map(decodeName).join("/");
  } catch {
    return null;
  }
}
