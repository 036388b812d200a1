import type { IncomingMessage } from "node:http";
import { request } from "node:https";
import { mkdtemp, rm } from "node:fs/promises";
import { devNull, tmpdir } from "node:os";
import { join } from "node:path";
import { ArchiveFailure, openArchive } from "#machine/archive.ts";
import { lookupPublic, requirePublicLiteral } from "#machine/publicLookup.ts";
import { SKILL_LIMITS, SKILL_MD } from "#protocol/skills/files.ts";
import { GitFailure, runGit, withoutGitSettings } from "../checkpoints/git.ts";
import { HostFailure } from "../core/failure.ts";
import type { FoundFile } from "./collect.ts";

const MEGABYTE = 1024 * 1024;
/** The limits of an archive, in which several skills may come together. */
const ARCHIVE_LIMITS = { entries: 10_000, entryBytes: 64 * MEGABYTE, totalBytes: 256 * MEGABYTE };
const DOWNLOAD_MS = 30_000;
const CLONE_MS = 60_000;
const MOST_REDIRECTS = 5;

export interface Found {
  files: FoundFile[];
  /** The name for a skill that lies at the top. */
  name: string;
  /** The address from which the skill came, for who looks for a newer one. */
  address?: string;
}

export const isZip = (bytes: Uint8Array) => Buffer.from(bytes.subarray(0, 4)).toString("hex") === "504b0304";

/** Reads a skill from an archive. One with a name that would lead elsewhere counts as damaged. */
export async function readArchive(bytes: Uint8Array, name: string): Promise<Found> {
  const archive = await openArchive(bytes, ARCHIVE_LIMITS).catch((error: unknown) => {
    if (!(error instanceof ArchiveFailure)) throw error;
    throw error.code === "TOO_LARGE"
      ? tooLarge()
      : new HostFailure("DAMAGED_ARCHIVE", "The archive can't be read.");
  });
  const files = archive.names.map((path): FoundFile => ({
    path,
    async read(most) {
      const content = (await archive.read(path))!;
      return content.length > most ? null : content;
    },
  }));
  return { files, name };
}

/** "owner/repository" on GitHub, the address of any repository, of a zip file, or of a single SKILL.md. */
export async function readAddress(text: string): Promise<Found> {
  const address = text.trim();
  const short = /^[\w.-]+\/[\w.-]+$/.test(address) ? `https://github.com/${address}` : address;
  const url = URL.parse(short);
  if (url?.protocol !== "https:" || url.username || url.password)
    throw new HostFailure(
      "INVALID_SOURCE",
      "不是有效的 Skill 源: this is no address that begins with https.",
    );
  if (!/\.(zip|md)$/i.test(url.pathname)) return readRepository(short);
  const bytes = await download(url);
  const name = decodeURIComponent(url.pathname.split("/").at(-1)!).replace(/\.\w+$/, "");
  if (isZip(bytes)) return { ...(await readArchive(bytes, name)), address: short };
  const above = url.pathname.split("/").at(-2) || "skill";
  return { files: [{ path: SKILL_MD, read: async () => bytes }], name: above, address: short };
}

/** Loads a file from public computers alone, also where an address leads on. */
async function download(url: URL, redirects = 0): Promise<Uint8Array> {
  if (url.protocol !== "https:" || redirects > MOST_REDIRECTS)
    throw new HostFailure("INVALID_SOURCE", "The address leads elsewhere.");
  requirePublicLiteral(url.href);
  const signal = AbortSignal.timeout(DOWNLOAD_MS);
  const answer = await new Promise<IncomingMessage>((resolve, reject) => {
    request(url, { lookup: lookupPublic, signal }, resolve).once("error", reject).end();
  }).catch((error: unknown) => {
    throw new HostFailure(
      "NETWORK_ERROR",
      `Network error: ${signal.aborted ? "request timeout" : String(error)}`,
    );
  });
  const { statusCode = 0, headers } = answer;
  if (statusCode >= 300 && statusCode < 400 && headers.location) {
    answer.destroy();
    return download(new URL(headers.location, url), redirects + 1);
  }
  if (statusCode !== 200) {
    answer.destroy();
    throw new HostFailure("DOWNLOAD_REFUSED", `HTTP ${statusCode}: the download failed.`);
  }
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of answer as AsyncIterable<Buffer>) {
    bytes += chunk.length;
    if (bytes > SKILL_LIMITS.totalBytes) throw tooLarge();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

const tooLarge = () => new HostFailure("SKILL_TOO_LARGE", "This is too large: a skill may have 20 MB.");

/** A page of a folder on GitHub and its like: the branch, and the folder below it. */
const TREE_PAGE = /^(https:\/\/[^/]+\/[^/]+\/[^/]+)\/tree\/([^/]+)(?:\/(.+?))?\/?$/;

/** How git says that nobody answered, or not to the end. */
const UNREACHED =
  /could not resolve|(failed|couldn't|unable) to connect|connection (timed out|refused|reset|was)|timed? ?out|too slow|early eof|hung up|rpc failed|ssl|tls/i;

/**
 * Reads the newest files of a skill's repository out of git's own storage: nothing is laid out, so that no link, filter
 * or hook of the repository has a part in it, and what is too large isn't unpacked.
 */
export async function readRepository(address: string, protocol = "https"): Promise<Found> {
  const [, base = address, branch, below] = TREE_PAGE.exec(address) ?? [];
  const aside = await mkdtemp(join(tmpdir(), "norvane-skill-"));
  const env = {
    ...withoutGitSettings(process.env),
    GIT_CONFIG_GLOBAL: devNull,
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_TERMINAL_PROMPT: "0",
    GIT_ASKPASS: "true",
    LC_ALL: "C",
  };
  const git = async (args: string[], input?: string) =>
    (
      await runGit(args, {
        cwd: aside,
        env,
        limitMs: CLONE_MS,
        maxBytes: 2 * ARCHIVE_LIMITS.totalBytes,
        isApart: true,
        ...(input !== undefined && { input }),
      })
    ).output;
  try {
    const settings = [
      "protocol.allow=never",
      `protocol.${protocol}.allow=always`,
      "core.hooksPath=/dev/null",
    ];
    const streamed = ["core.bigFileThreshold=1m", "http.lowSpeedLimit=1000", "http.lowSpeedTime=20"];
    const clone = ["clone", "--bare", "--depth", "1", "--no-tags", "--template=", "--quiet"];
    await git([
      ...[...settings, ...streamed].flatMap((setting) => ["-c", setting]),
      ...clone,
      ...(branch ? ["--branch", decodeURIComponent(branch)] : []),
      "--",
      base,
      "repository",
    ]).catch((error: unknown) => {
      if (!(error instanceof GitFailure)) throw error;
      const { complaint, exitCode } = error;
      // ended from here, it has taken too long
      const code =
        exitCode === null || UNREACHED.test(complaint.replaceAll(base, ""))
          ? "NETWORK_ERROR"
          : "INVALID_SOURCE";
      throw new HostFailure(code, `Failed to clone: ${complaint.slice(0, 500)}`);
    });
    const listed = (await git(["-C", "repository", "ls-tree", "-r", "-l", "-z", "HEAD"]))
      .toString()
      .split("\0");
    const start = below ? `${decodeURIComponent(below)}/` : "";
    const entries = listed.flatMap((line) => {
      const [, mode = "", id = "", size = "", path = ""] =
        /^(\d+) blob (\w+) +(\d+)\t(.+)$/s.exec(line) ?? [];
      // links arrive as nothing
      const isFile = mode.startsWith("100") && path.startsWith(start);
      return isFile ? [{ id, size: Number(size), path: path.slice(start.length) }] : [];
    });
    const wanted = entries
      .filter(({ size }) => size <= SKILL_LIMITS.totalBytes)
      .slice(0, ARCHIVE_LIMITS.entries);
    const total = wanted.reduce((sum, { size }) => sum + size, 0);
    if (total > ARCHIVE_LIMITS.totalBytes) throw tooLarge();
    const contents = await git(
      ["-C", "repository", "cat-file", "--batch=%(objectsize)"],
      wanted.map(({ id }) => `${id}\n`).join(""),
    );
    let at = 0;
    const files = wanted.map(({ size, path }): FoundFile => {
      const begin = contents.indexOf("\n", at) + 1;
      at = begin + size + 1;
      const bytes = contents.subarray(begin, begin + size);
      return { path, read: async (most) => (size > most ? null : bytes) };
    });
    const name = (below ?? base.replace(/\.git$/, "")).split("/").at(-1)!;
    return { files, name, address };
  } finally {
    await rm(aside, { recursive: true, force: true });
  }
}
