/*
 * Answers three orders that come over the link: listing a task's files, uploading one of them, and
 * continuing a task that a colleague has handed over. Listing and uploading both rest on
 * writtenFiles, which works out the permitted files anew for each order, so a path from the
 * backend is compared with that list before anything is read. Continuing fills a draft folder,
 * records the conversation in the archives, renames the draft to its final name and then starts a
 * session that is bound to the archive entry. That sequence lets an interrupted continuation be
 * taken up again by the same order.
 */
import { lstat, rename } from "node:fs/promises";
import { homedir } from "node:os";
import { isAbsolute, join, relative, resolve, sep } from "node:path";
import { CHAT } from "#protocol/api/chat.ts";
import {
  type ContinueOrder,
  type HandedOverMaterials,
  TASK_FILE,
  type TaskFilesOrder,
} from "#protocol/api/taskFile.ts";
import type { ExternalArchiveMessage } from "#protocol/host/import.ts";
import { errorCode, HostFailure } from "../core/failure.ts";
import { draftName, isFolder, isInside, realPath } from "../core/files.ts";
import { sensitiveKindOf } from "../core/guarded.ts";
import { createQueues } from "../core/queue.ts";
import { safeName } from "../core/safeName.ts";
import type { Grants, Place } from "../files/grants.ts";
import { readInside, writeInside } from "../files/inside.ts";
import type { Archives } from "../imports/archives.ts";
import type { Link } from "../link/link.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import type { FileKeeper, SessionRef } from "./contracts.ts";

interface Surroundings {
  link: Pick<Link, "on">;
  grants: Grants;
  archives: Archives;
  requests: Pick<OwnRequests, "call" | "download">;
  files: Pick<FileKeeper, "steps">;
}

/**
 * Counts paths before they are checked, so paths that are refused or gone use it up too. The
 * latest come first, so the oldest fall away, and what falls away can't be sent either.
 */
const MOST_FILES = 2_000;

/**
 * What colleagues get of a task's files, and what somebody gets of a task that was handed to them. Whatever the backend
 * names, only files that this task's agent has written or that came with it leave the computer, from folders that are open,
 * and never what holds keys.
 */
export function answerTaskFiles({ link, grants, archives, requests, files }: Surroundings): void {
  // Keyed by the continuation id: two orders for one continuation share a draft folder and an
  // archive entry, and side by side both could find no entry and import twice.
  const inTurn = createQueues();

  link.on("task.files", async (order, userId) => {
    const root = await folderOf(order);
    const files = (await writtenFiles(order, userId)).map(({ place, size }) => ({
      path: relative(root, place.path).split(sep).join("/"),
      size_bytes: size,
    }));
    return { files };
  });

  link.on("task.send_file", async (order, userId) => {
    const path = resolve(await folderOf(order), order.path);
    // The path is looked up, not opened. "../x" resolves to a place outside the folder, matches
    // nothing in the list and ends as NOT_FOUND.
    const found = (await writtenFiles(order, userId)).find(({ place }) => place.path === path);
    if (!found) throw new HostFailure("NOT_FOUND", "This file isn't there any more.");
    const { place, size, version } = found;
    // Stands ahead of the size check, so a file that the backend already holds in this version is
    // answered without an upload, whatever max_bytes says.
    if (version === order.version) return { version, size_bytes: size };
    if (size > order.max_bytes) throw new HostFailure("FILE_TOO_LARGE", "This file is too large.");
    const file = await readInside(place.root, place.path, order.max_bytes);
    await requests.call(userId, TASK_FILE.PUT(order.file_id), { method: "PUT", file });
    return { version, size_bytes: size };
  });

  /** Asked again, it answers the task that it has made, or goes on where it was interrupted. */
  link.on("task.continue", (order, userId) => inTurn(order.continuation_id, () => goOn(order, userId)));

  async function goOn(order: ContinueOrder, userId: string) {
    const { organization_id: organizationId, continuation_id: id } = order;
    const materials = await requests.call(userId, TASK_FILE.MATERIALS(id), { method: "GET" });
    const name = { source: "colleague", sourceSessionId: id } as const;
    const place = { accountId: userId, organizationId };
    const known = await archives.find(userId, { ...name, organizationId });
    // The name follows from the continuation id, so a later attempt finds the files that an
    // earlier one has already brought.
    const draft = order.working_dir ? join(await realPath(order.working_dir), draftName(id)) : "";
    if (!known) {
      const cwd = await bringFiles(order, userId, materials, draft);
      const ref = { ...name, workspaceId: order.workspace_id };
      const messages = messagesOf(materials);
      await archives.write(place, ref, messages);
      const importedAt = new Date().toISOString();
      const { title } = materials;
      // A conversation without turns has no last message; then the time of the import stands in.
      const updatedAt = messages.at(-1)?.created_at || importedAt;
      const about = { title, messageCount: messages.length, importedAt, updatedAt, cwd };
      const files = materials.files.map(({ path }) => path);
      await archives.add(place, [{ ...ref, ...about, ...(cwd && { files }) }]);
      // The archive entry names cwd before the folder bears that name. If the computer ends
      // between the two steps, the next order finds the entry and the draft still there, and makes
      // up for the rename in the branch below.
      if (cwd) await rename(draft, cwd);
    } else if (known.cwd && (await isFolder(draft))) await rename(draft, known.cwd);
    // Reached on a repeated order as well. The draft_message_id is built from the continuation id
    // alone, so each attempt sends the same one.
    const session = await requests.call(userId, CHAT.QUICK_START, {
      method: "POST",
      body: {
        organization_id: organizationId,
        workspace_id: order.workspace_id,
        draft_message_id: `continuation:${id}`,
        imported_from: {
          source: name.source,
          source_session_id: id,
          title: materials.title,
          device_id: order.device_id,
        },
      },
    });
    await archives.bind(userId, { ...name, organizationId, sessionId: session.id });
    return { session_id: session.id };
  }

  /** The latest first, each once, as they lie there now. */
  async function writtenFiles(order: TaskFilesOrder, userId: string) {
    const { organization_id: organizationId, session_id: sessionId } = order;
    const root = await folderOf(order);
    const ref: SessionRef = { userId, organizationId, sessionId };
    const owner = { accountId: userId, organizationId };
    // Steps that wrote a, b and then a again give a, b, a when reversed, and the set below keeps
    // a, b. Changes without an "after" name no file.
    const written = (await files.steps(ref))
      .toReversed()
      .flatMap(({ folder, changes }) =>
        changes.flatMap(({ path, after }) => (after ? [join(folder, path)] : [])),
      );
    const paths = new Set([...written, ...(await broughtFiles(order, userId))]);
    const found = [...paths].slice(0, MOST_FILES).map(async (path) => {
      const place = isInside(root, path) ? await grants.find(owner, path) : null;
      // a link leads elsewhere
      if (!place || place.path !== path || sensitiveKindOf(path, homedir(), true)) return null;
      // lstat doesn't follow a link, so a link is no file here. The version joins size and whole
      // milliseconds: 12 bytes changed at 5000.7 give "12-5000".
      const known = await lstat(path).catch(() => null);
      return known?.isFile()
        ? { place, size: known.size, version: `${known.size}-${Math.trunc(known.mtimeMs)}` }
        : null;
    });
    return (await Promise.all(found)).filter((file) => file !== null);
  }

  /** Where the files lie with which the task came here. */
  async function broughtFiles(
    { organization_id: organizationId, came_with }: TaskFilesOrder,
    userId: string,
  ) {
    if (!came_with) return [];
    const name = { source: "colleague", sourceSessionId: came_with.continuation_id } as const;
    const folder = (await archives.find(userId, { ...name, organizationId }))?.cwd;
    // These paths come with the order, so those that lead out of the folder are dropped.
    return folder
      ? came_with.paths.map((path) => resolve(folder, path)).filter((path) => isInside(folder, path))
      : [];
  }

  /**
   * Into a draft of the folder that they get for themselves, so that they lie over nothing and nobody sees half of them,
   * also when this computer ends meanwhile. Answers what the folder shall be called; nothing when there are no files.
   */
  async function bringFiles(
    order: ContinueOrder,
    userId: string,
    { title, files }: HandedOverMaterials,
    draft: string,
  ): Promise<string> {
    if (files.length === 0) return "";
    const owner = { accountId: userId, organizationId: order.organization_id };
    const root = order.working_dir && (await grants.find(owner, order.working_dir));
    if (!root || !(await isFolder(root.path)))
      throw new HostFailure("FOLDER_CLOSED", "The folder of this workspace isn't open on this computer.");
    for (const { id, path } of files) {
      const target = resolve(draft, path);
      // Skips a path that leaves the draft or is the draft itself, as "." would be, and files that
      // an earlier attempt has brought.
      if (!isInside(draft, target) || target === draft || (await isThere(target))) continue;
      await writeInside(root.root, target, await requests.download(userId, TASK_FILE.CONTENT(id)));
    }
    return (await isFolder(draft)) ? freeFolder(root, safeName(title || "Task").slice(0, 80)) : "";
  }
}

async function folderOf({ working_dir: folder }: TaskFilesOrder): Promise<string> {
  if (folder && isAbsolute(folder)) return realPath(folder);
  throw new HostFailure("NOT_FOUND", "This task has no folder.");
}

/**
 * Tries "Report", then "Report 2", "Report 3" and so on, until a name is free.
 */
async function freeFolder({ path }: Place, name: string): Promise<string> {
  for (let count = 1; ; count++) {
    const folder = join(path, count === 1 ? name : `${name} ${count}`);
    if (!(await isThere(folder))) return folder;
  }
}

/**
 * Errors other than ENOENT count as there, so a name that can't be looked at isn't taken for a
 * free one.
 */
const isThere = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    (error) => errorCode(error) !== "ENOENT",
  );

const messagesOf = ({ conversation }: HandedOverMaterials): ExternalArchiveMessage[] =>
  conversation.turns.map(({ role, author, created_at, text, tools }) => ({
    role,
    author,
    created_at,
    text,
    ...(tools.length > 0 && { tools: tools.map(({ label }) => label) }),
  }));
