/*
 * Checks a request to change a document and applies it in one transaction. Fields that were sent
 * replace the stored ones, the rest stay as they are. Only then is the change announced, and a new
 * status handed to the resource desk.
 */
import { z } from "zod";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { oneLine } from "../../core/titles.ts";
import { takeFile } from "../content/embedded.ts";
import type { DocumentRow } from "../schema.ts";

/**
 * Counted in characters of the JSON text, not in keys.
 */
const MAX_PROPERTIES = 100_000;

/** People may leave a document without a title. */
export const documentTitle = z.string().transform(oneLine).pipe(z.string().max(255));

export const updateRequest = z.object({
  title: documentTitle.optional(),
  icon: z.string().max(200).optional(),
  cover_image: z.string().max(4000).optional(),
  cover_position: z.number().min(0).max(100).optional(),
  properties: z
    .record(z.string(), z.unknown())
    .refine((properties) => JSON.stringify(properties).length <= MAX_PROPERTIES)
    .optional(),
  tags: z
    .array(z.string().transform(oneLine).pipe(z.string().min(1).max(100)))
    .max(100)
    .optional(),
  status: z.enum(["active", "archived"]).optional(),
});

/** Field by field: two people who change different ones never overwrite each other. */
export function updateDocument(
  backend: Backend,
  who: Actor,
  { id, status: before, cover_image: coverBefore }: DocumentRow,
  { status, ...fields }: z.infer<typeof updateRequest>,
) {
  const { db, resources, now } = backend;
  // Null marks a field that was not sent. An empty title is not null, so it does replace the
  // stored one.
  const { title = null, icon = null, cover_image = null, cover_position = null, properties, tags } = fields;
  db.transaction(() => {
    // An empty object or list counts as sent and is stored as "{}" or "[]".
    db.run`UPDATE documents SET title = coalesce(${title}, title), icon = coalesce(${icon}, icon),
      cover_image = coalesce(${cover_image}, cover_image),
      cover_position = coalesce(${cover_position}, cover_position),
      properties = coalesce(${properties ? JSON.stringify(properties) : null}, properties),
      tags = coalesce(${tags ? JSON.stringify(tags) : null}, tags), updated_at = ${isoTime(now())}
      WHERE id = ${id}`;
    // Skipped when the cover is missing, empty or the same as before.
    if (cover_image && cover_image !== coverBefore) takeFile(backend, id, who.userId, cover_image);
    resources.changed("kivdoc", id, { by: who.userId, change: "updated", run: who.run });
    // Compared with the row as the caller read it, so sending the present status again does
    // nothing.
    if (status === "archived" && before !== status) resources.archive(who, "kivdoc", id);
    if (status === "active" && before !== status) resources.restore(who, "kivdoc", id);
  });
}
