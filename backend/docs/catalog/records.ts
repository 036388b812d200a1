/*
 * Turns document rows into the shapes that other code asks for: a place for access checks, facts
 * for the resource desk, a full record for one reader, and the pictures filed under a document.
 * The facts are built on the place, and the record passes the place on to find the reader's role.
 * Building a record also writes to the database, as it seals the document first.
 */
import type { DocumentAsset, DocumentRecord } from "#protocol/api/document.ts";
import { requireOn, roleAt, standingOn } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import type { ResourceFacts, ResourcePlace } from "../../core/resourceDesk.ts";
import { FILE_CONTEXT, type DocumentRow, findDocument } from "../schema.ts";

export const placeOf = ({ id, organization_id, space_id, owner_id }: DocumentRow): ResourcePlace => ({
  type: "kivdoc",
  id,
  organization_id,
  space_id,
  owner_id,
});

export const factsOf = (row: DocumentRow): ResourceFacts => ({
  ...placeOf(row),
  title: row.title,
  icon: row.icon,
  preview: row.preview,
  metadata: { cover_image: row.cover_image, tags: JSON.parse(row.tags) },
  status: row.status,
  created_at: row.created_at,
  updated_at: row.updated_at,
  trashed_at: row.trashed_at,
});

/** A document as somebody sees it who may read it. Its version is sealed from now on. */
export function recordFor(backend: Backend, userId: string, id: string): DocumentRecord {
  const { db } = backend;
  // The condition skips rows that are sealed already, so only the first read of an unsealed
  // document changes anything.
  db.run`UPDATE documents SET is_sealed = 1 WHERE id = ${id} AND NOT is_sealed`;
  // The id must belong to a stored document; a missing row would fail on the first field read
  // below.
  const row = findDocument(db, id)!;
  return {
    id,
    organization_id: row.organization_id,
    // others' workspaces stay their own matter
    space_id: roleAt(backend, userId, row) ? row.space_id : null,
    owner_id: row.owner_id,
    title: row.title,
    icon: row.icon,
    cover_image: row.cover_image,
    cover_position: row.cover_position,
    properties: JSON.parse(row.properties),
    tags: JSON.parse(row.tags),
    status: backend.resources.stateOf("kivdoc", id) === "archived" ? "archived" : row.status,
    latest_version: row.version,
    created_at: row.created_at,
    updated_at: row.updated_at,
    trashed_at: row.trashed_at,
    role: requireOn(backend, userId, placeOf(row)),
    can_manage: standingOn(backend, userId, placeOf(row)) === "manager",
  };
}

interface PictureRow {
  file_id: string;
  width: number | null;
  height: number | null;
}

/** The document's own pictures; those that others only name are none of it. */
export function assetsOf({ db, storage }: Backend, documentId: string): Record<string, DocumentAsset> {
  const sizes = db.all<PictureRow>`SELECT * FROM document_pictures WHERE document_id = ${documentId}`;
  const sizeOf = new Map(sizes.map(({ file_id, width, height }) => [file_id, { width, height }]));
  // The content type decides: "image/png" is kept, "application/pdf" is not.
  const pictures = storage
    .filesOf(FILE_CONTEXT, documentId)
    .filter(({ content_type }) => content_type.startsWith("image/"));
  // Keyed by file id. A picture without a row of sizes is still listed, with width and height both
  // null.
  return Object.fromEntries(
    pictures.map(({ file_id, access_url }) => [
      file_id,
      { url: access_url, ...(sizeOf.get(file_id) ?? { width: null, height: null }) },
    ]),
  );
}
