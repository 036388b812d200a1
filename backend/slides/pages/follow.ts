import { AbstractType, type Doc, Map as SharedMap, type Transaction } from "yjs";
import { ASSET_PREFIX } from "#protocol/docs/nodes.ts";
import {
  editSlideDocument,
  placesOfFiles,
  readMeta,
  replaceAddress,
  slideDocument,
} from "#protocol/slides/document.ts";
import { roleOn } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import { ApiFailure } from "../../core/failure.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { oneLine } from "../../core/titles.ts";
import { noteSteps } from "../../versions/agentSteps.ts";
import { keepAtLeaving, keepVersion, noteWork } from "../../versions/keep.ts";
import { nameOf, projectIn } from "../catalog/names.ts";
import { placeOf } from "../catalog/records.ts";
import { MAX_NAME_LENGTH } from "../catalog/update.ts";
import { FILE_CONTEXT, findProject, type SlideProjectRow } from "../schema.ts";
import { noteTouched, settle } from "./settle.ts";
import type { SlideWrite } from "./writePages.ts";

/** Who may edit the shared pages, and what follows from each edit. */
export function followEdits(backend: Backend) {
  const { db, collaboration, resources, now } = backend;

  collaboration.judge("slide", ({ userId }, name) => {
    const id = projectIn(name);
    if (!id) return undefined;
    const facts = resources.facts("kivslide", id);
    // whose name is another one doesn't exist: nobody may write beside the real pages
    if (!facts || facts.trashed_at || name !== nameOf(facts)) return "DOCUMENT_NOT_FOUND";
    const role = roleOn(backend, userId, facts);
    if (!role) return "PERMISSION_DENIED";
    return role === "viewer" ? "read" : "write";
  });

  collaboration.attend("slide", {
    opened(name, document) {
      const project = findProject(db, projectIn(name) ?? "");
      // also has an edit say what it has changed
      const { meta } = slideDocument(document);
      // it was renamed in a list, and the backend ended before it could say so here
      if (project && meta.has("name") && meta.get("name") !== project.name)
        document.transact(() => editSlideDocument(document).updateMeta({ name: project.name }));
    },
    edited(name, document, transaction, editor) {
      const project = findProject(db, projectIn(name) ?? "");
      if (!project) return;
      const { id } = project;
      db.run`UPDATE slide_projects SET version = version + is_sealed, is_sealed = 0, updated_at = ${isoTime(now())}
        WHERE id = ${id}`;
      noteTouched(backend, id, pagesTouched(document, transaction));
      const write = editor ? undefined : (transaction.origin as SlideWrite | null);
      const who: Actor | undefined = editor ?? write?.who;
      const { meta, files } = slideDocument(document);
      // fonts are files, too
      if ([meta, files].some((part) => transaction.changedParentTypes.has(part as never)))
        takeMeta(project, document, who);
      if (!who) return;
      takeFiles(project, document, who.userId, transaction);
      if (who.run && write) noteSteps(db, who.run, { ...project, type: "kivslide" }, write.steps);
      const isAgent = who.run && write?.origin === "agent";
      noteWork(backend, placeOf(project), { userId: who.userId, ...(isAgent && { run: who.run! }) });
    },
    stored: (name) => settle(backend, projectIn(name) ?? ""),
    left(name, userId) {
      const project = findProject(db, projectIn(name) ?? "");
      if (project) keepAtLeaving(backend, placeOf(project), userId);
    },
    losing(name) {
      const project = findProject(db, projectIn(name) ?? "");
      if (project) keepVersion(backend, placeOf(project));
    },
  });

  /** Keeps a deck's name and looks in its row, too, for lists. */
  function takeMeta(before: SlideProjectRow, document: Doc, who: Actor | undefined) {
    const { id } = before;
    const { name, theme, canvas, fonts } = readMeta(document);
    const title =
      oneLine(String(name ?? ""))
        .slice(0, MAX_NAME_LENGTH)
        .toWellFormed() || before.name;
    db.run`UPDATE slide_projects SET name = ${title},
      theme = ${theme ? JSON.stringify(theme) : before.theme}, fonts = ${fonts ? JSON.stringify(fonts) : before.fonts},
      canvas_width = ${Number(canvas?.width) || before.canvas_width},
      canvas_height = ${Number(canvas?.height) || before.canvas_height},
      preset = ${canvas ? String(canvas.preset) : before.preset} WHERE id = ${id}`;
    if (title !== before.name)
      resources.changed("kivslide", id, {
        by: who?.userId ?? before.owner_id,
        run: who?.run,
        change: "updated",
      });
  }

  /** Has the deck take the files that somebody has put in, if they are theirs. */
  function takeFiles(project: SlideProjectRow, document: Doc, userId: string, transaction: Transaction) {
    const { files } = slideDocument(document);
    for (const fileId of filesNamed(transaction))
      try {
        if (files.has(ASSET_PREFIX + fileId)) continue;
        backend.storage.claim(fileId, userId, FILE_CONTEXT, project.id);
      } catch (error) {
        if (!(error instanceof ApiFailure)) throw error;
        db.afterCommit(() => void copyFile(project, fileId, userId));
      }
  }

  /**
   * Copies a file that belongs to another deck, from which it was copied. What this person can't read is as if it
   * weren't there.
   */
  async function copyFile(project: SlideProjectRow, fileId: string, userId: string) {
    try {
      const { file_id } = await backend.storage.copy(fileId, userId, FILE_CONTEXT, project.id);
      const [address, own] = [ASSET_PREFIX + fileId, ASSET_PREFIX + file_id];
      await collaboration
        .documents("slide")
        .change(nameOf(project), (document) => replaceAddress(document, address, own));
    } catch (error) {
      if (!(error instanceof ApiFailure)) console.error(`[backend] file ${fileId} can't be copied:`, error);
    }
  }
}

/** The ids of the pages in which something has changed. */
function pagesTouched(document: Doc, { changed }: Transaction): Set<string> {
  const { pages, files }: Record<string, unknown> = slideDocument(document);
  const ids = new Set<string>();
  for (const [part, keys] of changed) {
    if (part === files) for (const id of placesOfFiles(document, keys as Set<string>).keys()) ids.add(id);
    if (part === pages) for (const key of keys) ids.add(key!);
    for (let item = part._item; item; item = (item.parent as typeof part)._item)
      if (item.parent === pages) ids.add(item.parentSub!);
  }
  return ids;
}

const NAMED_FILE = new RegExp(`${ASSET_PREFIX}([\\w-]+)(?![\\w:-])`, "g");

/**
 * The ids of files in all that an edit has written. Those that a window has not uploaded yet have a colon in their id.
 */
function filesNamed({ changed }: Transaction): Set<string> {
  const ids = new Set<string>();
  for (const [part, keys] of changed) {
    if (!(part instanceof SharedMap)) continue;
    for (const key of keys) {
      const value: unknown = part.get(key!);
      const text = JSON.stringify(value instanceof AbstractType ? value.toJSON() : value) ?? "";
      for (const [, id] of text.matchAll(NAMED_FILE)) ids.add(id!);
    }
  }
  return ids;
}
