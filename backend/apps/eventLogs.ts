import { z } from "zod";
import { EXTENSION, EXTENSION_EVENT_TYPES, type ExtensionEvent } from "#protocol/api/nimlet.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, readBody, readQuery } from "../core/http.ts";
import { isoTime } from "../core/time.ts";
import { requireRole } from "../organizations/rights.ts";

/** How many events of each person are kept; the oldest go first. */
const MOST_KEPT = 5_000;

const id = z.string().min(1).max(200);
const type = z.enum(EXTENSION_EVENT_TYPES);
const status = z.enum(["done", "refused", "failed"]);
const requests = {
  list: z.object({
    organization_id: id,
    extension_id: id.optional(),
    event_type: type.optional(),
    status: status.optional(),
    limit: z.coerce.number().int().min(1).max(500).default(50),
    offset: z.coerce.number().int().min(0).default(0),
  }),
  note: z.object({ extension_id: id, event_type: type, status, detail: z.string().max(500) }),
};

/** What helpers from elsewhere did for a person, for that person alone. */
export function eventLogRoutes(backend: Backend) {
  const { api, db, sessions, now } = backend;

  api.get(EXTENSION.EVENT_LOGS, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, limit, offset, ...only } = readQuery(c, requests.list);
    requireRole(backend, organization_id, userId);
    const [extension, event, state] = [
      only.extension_id ?? null,
      only.event_type ?? null,
      only.status ?? null,
    ];
    const all = db.all<ExtensionEvent>`SELECT id, extension_id, extension_name, event_type, status, detail, created_at
      FROM extension_events WHERE user_id = ${userId} AND organization_id = ${organization_id}
      AND (${extension} IS NULL OR extension_id = ${extension}) AND (${event} IS NULL OR event_type = ${event})
      AND (${state} IS NULL OR status = ${state}) ORDER BY id DESC`;
    const events = all.slice(offset, offset + limit);
    return answer<typeof EXTENSION.EVENT_LOGS>(c, { events, total: all.length });
  });

  api.post(EXTENSION.NOTE_EVENT, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { extension_id, event_type, status, detail } = await readBody(c, requests.note);
    const installed = db.get<{ name: string; organization_id: string }>`SELECT name, organization_id
      FROM nimlet_instances JOIN nimlets ON nimlets.id = nimlet_id
      WHERE nimlet_instances.id = ${extension_id} AND user_id = ${userId}`;
    if (!installed) throw failure("NOT_FOUND");
    db.transaction(() => {
      db.run`INSERT INTO extension_events (id, organization_id, user_id, extension_id, extension_name, event_type,
          status, detail, created_at)
        VALUES (${newId(now())}, ${installed.organization_id}, ${userId}, ${extension_id}, ${installed.name},
          ${event_type}, ${status}, ${detail}, ${isoTime(now())})`;
      db.run`DELETE FROM extension_events WHERE user_id = ${userId} AND id <= (SELECT id FROM extension_events
        WHERE user_id = ${userId} ORDER BY id DESC LIMIT 1 OFFSET ${MOST_KEPT})`;
    });
    return answer<typeof EXTENSION.NOTE_EVENT>(c);
  });
}
