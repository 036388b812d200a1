import { z } from "zod";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { PROJECT } from "#protocol/api/project.ts";
import type { FileLink } from "#protocol/api/resource.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { withoutHiddenLetters } from "#protocol/hiddenLetters.ts";
import { placesOf, requireOn, roleOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import type { Database } from "../core/database.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import type { Actor, ResourceFacts, ResourceKind } from "../core/resourceDesk.ts";
import { DAY, isoTime } from "../core/time.ts";
import { admit } from "../organizations/rights.ts";
import { readRows } from "./lists.ts";
import { toRecords } from "./records.ts";
import { findItemOf, placeOf, requireItem } from "./rows.ts";
import { admitToSpace } from "./spaces.ts";
import { oneLine, title } from "../core/titles.ts";

/** What the storage calls the files of people's lists. */
const CONTEXT = "file";
/** How long an uploaded file stays that no list has taken, as after a crash: it is in nobody's sight. */
const UNLISTED_LIFE = DAY;
/** Finds types of files that could do something by themselves when they are opened as a page. */
const ACTS_BY_ITSELF = /html|svg|xml|javascript|ecmascript|typescript|wasm|x-sh/i;

const requests = {
  upload: z.object({
    file_record_id: z.string(),
    title: title.optional(),
    collection_id: z.string().nullable().optional(),
  }),
  link: z.object({ preview_max_bytes: z.coerce.number().min(0).optional() }),
};

interface FileRow {
  id: string;
  organization_id: string;
  space_id: string | null;
  owner_id: string;
  title: string;
  content_type: string;
  size: number;
  status: string;
  created_at: string;
  updated_at: string;
  trashed_at: string | null;
}

const find = (db: Database, id: string) => db.get<FileRow>`SELECT * FROM listed_files WHERE id = ${id}`;

/** Files in the lists are a kind like any other; what is in them the storage keeps. */
export function files(backend: Backend) {
  const { api, db, resources, sessions, storage, now } = backend;
  resources.add("file", fileKind(backend));
  storage.discardUnclaimed(CONTEXT, isoTime(now() - UNLISTED_LIFE));
  const mayRead = (userId: string, id: string) => {
    const file = resources.facts("file", id);
    return file !== undefined && roleOn(backend, userId, file) !== null;
  };
  storage.judge(CONTEXT, mayRead, { isConfidential: true });

  api.post(route(ORGANIZATION.FILE_UPLOAD, "id"), async (c) => {
    const { id, userId } = admit(backend, c);
    const request = await readBody(c, requests.upload);
    const place = { organization_id: id, space_id: null, owner_id: userId };
    return answer<typeof ORGANIZATION.FILE_UPLOAD>(c, add(sessions.actor(c.req), place, request), 201);
  });

  for (const endpoint of [WORKSPACE.FILE_UPLOAD, PROJECT.FILE_UPLOAD])
    api.post(route(endpoint, "id"), async (c) => {
      const { userId, spaceId, organizationId } = admitToSpace(backend, c, "editor");
      const request = await readBody(c, requests.upload);
      const place = { organization_id: organizationId, space_id: spaceId, owner_id: userId };
      return answer<typeof WORKSPACE.FILE_UPLOAD>(c, add(sessions.actor(c.req), place, request), 201);
    });

  for (const endpoint of [
    ORGANIZATION.FILE_DOWNLOAD_URL,
    WORKSPACE.FILE_DOWNLOAD_URL,
    PROJECT.FILE_DOWNLOAD_URL,
  ])
    api.get(route(endpoint, "id", "itemId"), (c) => {
      const { userId } = sessions.signedIn(c.req);
      const { preview_max_bytes: limit } = readQuery(c, requests.link);
      const item = requireItem(db, pathId(c, "itemId"));
      if (item.item_type !== "file") throw failure("NOT_FOUND");
      requireOn(backend, userId, placeOf(item));
      return answer<typeof ORGANIZATION.FILE_DOWNLOAD_URL>(c, linkTo(item.resource_id, limit));
    });

  /** A second try answers the entry of the first. */
  function add(
    who: Actor,
    place: Pick<FileRow, "organization_id" | "space_id" | "owner_id">,
    { file_record_id: id, title, collection_id }: z.infer<typeof requests.upload>,
  ) {
    db.transaction(() => {
      const listed = resources.facts("file", id);
      if (listed) return void requireOn(backend, who.userId, listed);
      const stored = storage.claim(id, who.userId, CONTEXT, id);
      const { content_type } = db.get<{ content_type: string }>`SELECT content_type FROM files
        WHERE id = ${id}`!;
      const time = isoTime(now());
      db.run`INSERT INTO listed_files (id, organization_id, space_id, owner_id, title, content_type, size,
          created_at, updated_at)
        VALUES (${id}, ${place.organization_id}, ${place.space_id}, ${place.owner_id},
          ${shownName(title ?? oneLine(stored.file_name))}, ${content_type}, ${stored.file_size}, ${time}, ${time})`;
      resources.changed("file", id, { by: who.userId, change: "created", run: who.run, collection_id });
    });
    const item = findItemOf(db, "file", id)!;
    const { rowid } = db.get<{ rowid: number }>`SELECT rowid FROM context_items WHERE id = ${item.id}`!;
    const { granted } = placesOf(backend, who.userId, item.organization_id);
    return toRecords(db, { userId: who.userId, granted }, readRows(db, who.userId, [rowid]))[0]!;
  }

  function linkTo(id: string, limit = Infinity): FileLink {
    const file = find(db, id);
    const [stored] = storage.filesOf(CONTEXT, id);
    if (!file || !stored) throw failure("NOT_FOUND");
    const isEligible = file.size <= limit;
    return {
      ...(isEligible && { url: stored.access_url }),
      file_name: file.title,
      mime_type: file.content_type,
      file_size: file.size,
      preview_eligible: isEligible,
      mime_preview_safe: !ACTS_BY_ITSELF.test(file.content_type),
    };
  }
}

/** A file's name as it is shown. One that turns its letters around could end otherwise than it seems to. */
const shownName = (name: string) => withoutHiddenLetters(name) || "file";

function fileKind({ db, storage, now }: Backend): ResourceKind {
  const setStatus = (id: string, status: string, trashedAt: string | null) =>
    db.run`UPDATE listed_files SET status = ${status}, trashed_at = ${trashedAt} WHERE id = ${id}`;
  return {
    facts(id): ResourceFacts | undefined {
      const file = find(db, id);
      if (!file) return undefined;
      const { content_type: file_type, size: file_size, ...facts } = file;
      return { ...facts, type: "file", icon: "", preview: "", metadata: { file_type, file_size } };
    },
    rename: (_who, id, title) =>
      void db.run`UPDATE listed_files SET title = ${shownName(title)}, updated_at = ${isoTime(now())} WHERE id = ${id}`,
    archive: (_who, id) => void setStatus(id, "archived", null),
    trash: (_who, id) => void setStatus(id, find(db, id)?.status ?? "active", isoTime(now())),
    restore(_who, id) {
      const wasTrashed = find(db, id)?.trashed_at;
      // what was archived when it was trashed is archived again
      setStatus(id, wasTrashed ? (find(db, id)?.status ?? "active") : "active", null);
    },
    move: (id, { space_id, owner_id }) =>
      void db.run`UPDATE listed_files SET space_id = ${space_id}, owner_id = ${owner_id} WHERE id = ${id}`,
    remove(id) {
      db.run`DELETE FROM listed_files WHERE id = ${id}`;
      storage.drop(CONTEXT, id);
    },
  };
}
