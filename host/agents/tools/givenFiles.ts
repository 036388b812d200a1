/*
 * Looks through a nested value for `src` and `poster` strings and puts the files they name into it
 * as data URIs. Judging access, checking and loading share one walk, so they agree on what counts
 * as a source. Files of the folders go through the job's `find`; web addresses are fetched within
 * limits of size, time and redirects.
 */
import { extname } from "node:path";
import { Agent, fetch } from "undici";
import { lookupPublic, requirePublicLiteral } from "#machine/publicLookup.ts";
import { readInside } from "../../files/inside.ts";
import type { Access, ToolJob } from "../contracts.ts";
import { failureOf, ToolFailure } from "./failure.ts";

/** Pictures, films and sounds that agents put into decks: files of the opened folders, or of the web. */

const TYPES: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".avif": "image/avif",
  ".svg": "image/svg+xml",
  ".mp4": "video/mp4",
  ".webm": "video/webm",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".m4a": "audio/mp4",
};
/**
 * The message in `asData` names this limit in words, so the two must change together.
 */
const MOST_BYTES = 20 * 1024 * 1024;
/**
 * Redirects after the first request, so at most four requests are made.
 */
const MOST_REDIRECTS = 3;
const PATIENCE_MS = 20_000;

const isWeb = (source: string) => /^https?:/i.test(source);
/** Whether a file is stored already, or comes along. */
const isHere = (source: string) => /^(?:norvane-file|data):/i.test(source);

/** What the gate judges: each file is read, each address fetched. */
export const accessToFiles = (given: unknown): Access[] =>
  [...new Set(sourcesIn(given))].map((source) =>
    isWeb(source) ? { kind: "fetch", url: source } : { kind: "read", path: source },
  );

/** Fails where one of the opened folders' files can't be had. */
export async function requireFiles(given: unknown, job: Pick<ToolJob, "find">): Promise<void> {
  // Web addresses are passed over, and the first file that fails ends the check.
  for (const source of new Set(sourcesIn(given))) if (!isWeb(source)) await readFile(source, job);
}

/** The same with the files themselves in it, as data. */
export async function withFiles<Given>(given: Given, job: ToolJob): Promise<Given> {
  // A source that is named several times is loaded once.
  const files = new Map<string, string>();
  for (const source of new Set(sourcesIn(given)))
    files.set(source, isWeb(source) ? await fetchFile(source, job) : await readFile(source, job));
  // Without sources the same object comes back; otherwise it is a copy made through JSON.
  if (files.size === 0) return given;
  return JSON.parse(
    JSON.stringify(given, (key, value: unknown) =>
      isSource(key, value) ? (files.get(value) ?? value) : value,
    ),
  ) as Given;
}

/**
 * Sources that are data already are left out, so a second pass over the result loads nothing
 * again.
 */
const isSource = (key: string, value: unknown): value is string =>
  (key === "src" || key === "poster") && typeof value === "string" && value !== "" && !isHere(value);

function sourcesIn(given: unknown): string[] {
  if (typeof given !== "object" || !given) return [];
  // Arrays are walked too, with their indexes as keys, so strings in a list under `src` don't
  // count.
  return Object.entries(given).flatMap(([key, value]) => (isSource(key, value) ? [value] : sourcesIn(value)));
}

async function readFile(named: string, { find }: Pick<ToolJob, "find">): Promise<string> {
  // The ending decides, before the disk is touched: `clip.MP4` gives `video/mp4`.
  const type = TYPES[extname(named).toLowerCase()];
  if (!type) throw new ToolFailure("invalid_param_format", `${named} is no picture, film or sound.`);
  try {
    const { root, path } = await find(named, "read");
    return asData(type, await readInside(root, path), named);
  } catch (error) {
    throw failureOf(named, error);
  }
}

async function fetchFile(address: string, { mayReach, signal }: ToolJob): Promise<string> {
  const agent = new Agent({ connect: { lookup: lookupPublic } });
  // One timer for all redirects and the body together, not for each request.
  const patience = AbortSignal.any([signal, AbortSignal.timeout(PATIENCE_MS)]);
  try {
    let url = address;
    for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
      // Node looks up no name for a literal IP address, so `lookup` doesn't see it and it is
      // checked here on every pass.
      requirePublicLiteral(url);
      const response = await fetch(url, { dispatcher: agent, redirect: "manual", signal: patience });
      const next = response.headers.get("location");
      if (response.status >= 300 && response.status < 400 && next) {
        url = new URL(next, url).href;
        // Accesses are listed from the given sources, so an address that only a redirect names
        // must be asked about here.
        if (!(await mayReach(url, signal))) break;
        continue;
      }
      const type = response.headers.get("content-type")?.split(";")[0]?.trim() ?? "";
      if (!response.ok || !/^(?:image|video|audio)\//.test(type)) break;
      const pieces = new Array<Uint8Array>();
      let size = 0;
      for await (const piece of response.body ?? []) {
        size += piece.length;
        // The pieces are incomplete now, but `size` is already over the limit and makes `asData`
        // throw.
        if (size > MOST_BYTES) break;
        pieces.push(piece);
      }
      return asData(type, Buffer.concat(pieces), address, size);
    }
  } catch (error) {
    // A stopped run keeps its own error, while a timeout or network error gets the general message
    // below.
    if (error instanceof ToolFailure || signal.aborted) throw error;
  } finally {
    void agent.destroy();
  }
  throw new ToolFailure("network_failed", `There is no picture, film or sound to be had from ${address}.`);
}

function asData(type: string, content: Uint8Array, name: string, size = content.length): string {
  if (size > MOST_BYTES) throw new ToolFailure("param_too_large", `${name} is larger than 20 MB.`);
  return `data:${type};base64,${Buffer.from(content).toString("base64")}`;
}
