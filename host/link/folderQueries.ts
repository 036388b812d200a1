import { lstat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, isAbsolute } from "node:path";
import type {
  FolderOrder,
  RemoteEntry,
  RemoteFilePreview,
  RemoteListing,
} from "#protocol/api/folderQuery.ts";
import { decodeText } from "#protocol/decodeText.ts";
import { mediaTypeOf } from "#protocol/mediaTypes.ts";
import { errorCode, HostFailure } from "../core/failure.ts";
import { isFolder, isInside } from "../core/files.ts";
import { sensitiveKindOf } from "../core/guarded.ts";
import { readDirectory } from "../files/entries.ts";
import type { Grants, Owner, Place } from "../files/grants.ts";
import { readStart } from "../files/inside.ts";
import { findRepositoryOf } from "../git/locate.ts";
import type { GitRunner } from "../git/run.ts";
import { NO_REPOSITORY, readFileDiff, readSnapshot } from "../git/snapshot.ts";
import type { Link } from "./link.ts";

const MAX_ENTRIES = 5_000;
const MAX_TEXT_BYTES = 256 * 1024;
const MAX_IMAGE_BYTES = 5 * 1024 * 1024;

interface Surroundings {
  link: Pick<Link, "on">;
  grants: Grants;
  git: GitRunner;
}

/**
 * Shows a person on their other devices what lies in a workspace's folder here. It answers only for folders that they
 * have opened on this computer, wherever the backend says that the workspace works, and never what holds keys.
 */
export function answerFolderQueries({ link, grants, git }: Surroundings): void {
  link.on("folder.query", async (order, userId) => {
    const owner = { accountId: userId, organizationId: order.organization_id };
    const root = await openRoot(grants, owner, order.working_dir);
    return answerTo(order, owner, root).catch((error) => {
      const code = errorCode(error) ?? "";
      throw UNREADABLE.includes(code) ? denied() : error;
    });
  });

  async function answerTo(order: FolderOrder, owner: Owner, root: string) {
    if (order.action === "fs.list_dir") {
      await openInside(grants, owner, root, order.params.path);
      return list(grants, owner, order.params.path);
    }
    if (order.action === "fs.read_preview")
      return readPreview(await openInside(grants, owner, root, order.params.path));

    const found = await findRepositoryOf(grants, owner, root);
    const repository = found && { ...found, accountId: owner.accountId };
    if (order.action === "git.status") return repository ? readSnapshot(git, repository) : NO_REPOSITORY;
    return { diff: repository ? await readFileDiff(git, repository, order.params, isClosed) : "" };
  }
}

/** Codes for files that have gone, or that the system keeps closed. */
const UNREADABLE = ["ENOENT", "ENOTDIR", "EISDIR", "ELOOP", "EACCES", "EPERM"];

const denied = () => new HostFailure("PATH_DENIED", "This path isn't open on this device.");

async function openRoot(grants: Grants, owner: Owner, folder: string): Promise<string> {
  const place = isAbsolute(folder) ? await grants.find(owner, folder) : null;
  if (!place || !(await isFolder(place.path))) throw denied();
  return place.path;
}

async function openInside(grants: Grants, owner: Owner, root: string, path: string): Promise<Place> {
  const place = isAbsolute(path) ? await grants.find(owner, path) : null;
  if (!place || !isInside(root, place.path) || isClosed(place.path)) throw denied();
  return place;
}

/**
 * Whether a path is closed from afar, as strictly as where something would be changed: a repository's own files may
 * name passwords of its servers.
 */
const isClosed = (path: string) => sensitiveKindOf(path, homedir(), true) !== undefined;

async function list(grants: Grants, owner: Owner, folder: string): Promise<RemoteListing> {
  const { entries, isCut = false } = await readDirectory(grants, owner, folder);
  const shown = entries.slice(0, MAX_ENTRIES);
  return {
    entries: await Promise.all(
      shown.map(async ({ name, path, isDirectory }): Promise<RemoteEntry> => {
        const found = await lstat(path).catch(() => null);
        return {
          name,
          path,
          isDirectory,
          size: isDirectory ? 0 : (found?.size ?? 0),
          modifiedAt: found?.mtimeMs ?? null,
        };
      }),
    ),
    truncated: isCut || shown.length < entries.length,
  };
}

async function readPreview({ root, path }: Place): Promise<RemoteFilePreview> {
  const mime = mediaTypeOf(basename(path));
  const isImage = mime.startsWith("image/");
  const { bytes, size } = await readStart(root, path, isImage ? MAX_IMAGE_BYTES : MAX_TEXT_BYTES);
  const truncated = size > bytes.length;
  // half an image is none
  if (isImage)
    return { kind: "image", content: truncated ? "" : bytes.toString("base64"), mime, size, truncated };
  const content = decodeText(bytes, truncated)?.text;
  return content === undefined
    ? { kind: "binary", content: "", size, truncated: false }
    : { kind: "text", content, size, truncated };
}
