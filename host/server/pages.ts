/*
 * Answers requests for files in one folder, with the headers, tag and packed form that belong to
 * each. A request's path is decoded, kept inside the folder and looked up in a store shared by all
 * requests, which is refilled when the file's modification time differs. The start values and the
 * origin of the host go into what is stored, so they hold for as long as the server function does.
 */
import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { extname, join, normalize, sep } from "node:path";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import type { PageStart } from "#protocol/host/environment.ts";
import { HOST_PATHS } from "#protocol/host/messages.ts";
import { contentPolicy } from "./policy.ts";

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".svg": "image/svg+xml",
  ".txt": "text/plain; charset=utf-8",
  ".wasm": "application/wasm",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
  ".gif": "image/gif",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ttf": "font/ttf",
  ".mp3": "audio/mpeg",
  ".mp4": "video/mp4",
};
/**
 * SVG is text and gains from packing, so it is left out of the images here: `image/png` matches,
 * `image/svg+xml` doesn't.
 */
const COMPRESSED_ALREADY = /^(image\/(?!svg)|font\/woff|audio|video)/;
const WORTH_COMPRESSING_BYTES = 1024;

interface StoredPage {
  /**
   * The file's modification time in milliseconds, as it was before the read.
   */
  changed: number;
  etag: string;
  headers: Record<string, string>;
  body: Buffer;
  /** The packed page; nothing for what gains little by it. */
  packed: Buffer | null;
}

/** Serves the built pages. Each file is read and compressed once, until it changes. */
export function createPages(folder: string, start: PageStart, hostOrigin: string) {
  const stored = new Map<string, StoredPage>();

  return async function serve(request: IncomingMessage, response: ServerResponse) {
    const path = pathOf(request);
    const page = path && (await find(path));
    if (!page) return void response.writeHead(404).end();
    if (request.headers["if-none-match"] === page.etag) return void response.writeHead(304).end();

    // A request without the header gives the text "undefined", which doesn't match, so it gets the
    // plain body.
    const packed = /\bgzip\b/.test(String(request.headers["accept-encoding"])) ? page.packed : null;
    const body = packed ?? page.body;
    response.writeHead(200, {
      ...page.headers,
      "Content-Length": body.length,
      ...(packed && { "Content-Encoding": "gzip" }),
    });
    // HEAD still gets the length that GET would have.
    response.end(request.method === "HEAD" ? undefined : body);
  };

  async function find(path: string): Promise<StoredPage | null> {
    const file = join(folder, normalize(path));
    // The separator matters: without it, a neighbour such as `pages-old` would pass for `pages`.
    // The folder must therefore come without one at its end, or nothing would be found.
    if (!file.startsWith(folder + sep)) return null;
    const found = await stat(file).catch(() => null);
    if (!found?.isFile()) return null;

    const known = stored.get(path);
    // The time was taken before reading, so a file that changes during the read is read again at
    // the next request.
    if (known?.changed === found.mtimeMs) return known;
    const page = await read(path, file, found.mtimeMs);
    stored.set(path, page);
    return page;
  }

  async function read(path: string, file: string, changed: number): Promise<StoredPage> {
    const type = TYPES[extname(file)] ?? "application/octet-stream";
    const content = await readFile(file);
    // Only the bridge's script gets the start values in front, and they count in its length and
    // tag.
    const body = path === HOST_PATHS.BRIDGE_SCRIPT ? Buffer.concat([startScript(start), content]) : content;
    // A body of exactly 1,024 bytes stays plain.
    const worthPacking = body.length > WORTH_COMPRESSING_BYTES && !COMPRESSED_ALREADY.test(type);
    const isPage = type.startsWith("text/html");
    const headers = {
      "Content-Type": type,
      Vary: "Accept-Encoding",
      "X-Content-Type-Options": "nosniff",
      "Referrer-Policy": "no-referrer",
      "Cross-Origin-Resource-Policy": "same-origin",
      // the build puts a hash of the content into these names
      "Cache-Control": path.startsWith("/assets/") ? "private, max-age=31536000, immutable" : "no-cache",
      ...(isPage && {
        "Content-Security-Policy": contentPolicy(body.toString(), start, hostOrigin),
        "Cross-Origin-Opener-Policy": "same-origin",
      }),
    };
    // a browser keeps a page with its headers: the same page with another policy is another one
    const hash = createHash("sha256").update(JSON.stringify(headers)).update(body).digest("base64url");
    // The quotes are part of a tag's form. The 22 characters keep 132 bits of the hash.
    const etag = `"${hash.slice(0, 22)}"`;
    return {
      changed,
      etag,
      body,
      packed: worthPacking ? await promisify(gzip)(body) : null,
      headers: { ...headers, ETag: etag },
    };
  }
}

/** What the pages must know before their first line runs, to stand in front of the bridge's script. */
function startScript(start: PageStart): Buffer {
  return Buffer.from(`window.__norvaneStart=${JSON.stringify(start)};\n`);
}

/** The path of a request; nothing for an address that can't be read. */
function pathOf(request: IncomingMessage): string | null {
  try {
    // Decoded after parsing: `/a%20b.js?x=1` becomes `/a b.js`. A broken escape such as `%zz`
    // throws, which ends in a 404.
    const path = decodeURIComponent(new URL(request.url ?? "/", "http://host").pathname);
    // `/` becomes `/index.html`; a folder named without the slash is not found.
    return path.endsWith("/") ? `${path}index.html` : path;
  } catch {
    return null;
  }
}
