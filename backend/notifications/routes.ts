import { z } from "zod";
import { NOTIFICATION_EVENT, NOTIFICATIONS } from "#protocol/api/notifications.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { DAY, every, isoTime } from "../core/time.ts";
import { isClosed, type NotificationRow, recordOf } from "./notify.ts";

/** How long notices are kept: nobody looks for older ones. */
const KEPT_TIME = 90 * DAY;

export const NOTIFICATION_MIGRATIONS = [
  `CREATE TABLE notifications (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    organization_id TEXT REFERENCES organizations (id) ON DELETE CASCADE,
    type TEXT NOT NULL,
    title TEXT NOT NULL,
    body TEXT NOT NULL,
    metadata TEXT NOT NULL,
    key TEXT,
    is_read INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX notifications_by_user ON notifications (user_id, id);
  CREATE INDEX unread_notifications ON notifications (user_id) WHERE is_read = 0;
  CREATE INDEX notifications_by_key ON notifications (user_id, key) WHERE key IS NOT NULL;
  CREATE INDEX notifications_by_organization ON notifications (organization_id);`,
  `ALTER TABLE notifications ADD COLUMN topic TEXT;
  CREATE INDEX notifications_by_topic ON notifications (topic) WHERE topic IS NOT NULL;
  UPDATE notifications SET topic = CASE metadata ->> 'resource_type'
      WHEN 'kivdoc' THEN 'doc.events.' WHEN 'kivdata' THEN 'table.events.' END || (metadata ->> 'resource_id')
    WHERE type = 'comment_mention';
  UPDATE notifications SET topic = 'project.' || (metadata ->> 'project_id') WHERE type = 'project_task';`,
];

const requests = {
  list: z.object({
    before: z.string().nullable().default(null),
    limit: z.coerce.number().int().min(1).max(200).default(50),
  }),
  change: z.object({ is_read: z.boolean() }),
  read: z.object({ ids: z.array(z.string()).max(1000).optional() }),
};

export const notifications: BackendPart = (backend) => {
  const { api, db, events, hooks, sessions, now } = backend;
  db.migrate("notifications", NOTIFICATION_MIGRATIONS);
  // what they tell of is closed to whoever left
  hooks.on("memberGone", ({ organizationId, userId }) => {
    db.run`DELETE FROM notifications WHERE organization_id = ${organizationId} AND user_id = ${userId}`;
  });

  api.get(NOTIFICATIONS.LIST, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { before, limit } = readQuery(c, requests.list);
    const rows = db.all<NotificationRow>`SELECT * FROM notifications
      WHERE user_id = ${userId} AND (${before} IS NULL OR id < ${before}) ORDER BY id DESC LIMIT ${limit}`;
    return answer<typeof NOTIFICATIONS.LIST>(c, {
      notifications: rows.filter((row) => !isClosed(backend, row)).map(recordOf),
      unread_count: unreadOf(userId),
    });
  });

  api.patch(route(NOTIFICATIONS.DETAIL, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { is_read } = await readBody(c, requests.change);
    const id = pathId(c, "id");
    const row = db.get<NotificationRow>`UPDATE notifications SET is_read = ${Number(is_read)}
      WHERE id = ${id} AND user_id = ${userId} RETURNING *`;
    if (!row) throw failure("NOT_FOUND");
    if (is_read) tellRead(userId, { ids: [id] });
    return answer<typeof NOTIFICATIONS.DETAIL>(c, recordOf(row));
  });

  api.post(NOTIFICATIONS.READ, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { ids } = await readBody(c, requests.read);
    const which = ids ? JSON.stringify(ids) : null;
    const changed = db.run`UPDATE notifications SET is_read = 1 WHERE user_id = ${userId} AND is_read = 0
      AND (${which} IS NULL OR id IN (SELECT value FROM json_each(${which})))`;
    if (changed) tellRead(userId, ids ? { ids } : {});
    return answer<typeof NOTIFICATIONS.READ>(c, { unread_count: unreadOf(userId) });
  });

  const forgetOld = () => db.run`DELETE FROM notifications WHERE created_at < ${isoTime(now() - KEPT_TIME)}`;
  forgetOld();
  return every(DAY, forgetOld);

  function unreadOf(userId: string): number {
    const unread = db.all<Pick<NotificationRow, "user_id" | "topic">>`SELECT user_id, topic FROM notifications
      WHERE user_id = ${userId} AND is_read = 0`;
    return unread.filter((row) => !isClosed(backend, row)).length;
  }

  function tellRead(userId: string, payload: { ids?: string[] }) {
    events.publish({ type: NOTIFICATION_EVENT.READ, payload, audience: { userId } });
  }
};
