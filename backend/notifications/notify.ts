import { newId } from "#protocol/ids.ts";
import { NOTIFICATION_EVENT, type NotificationItem } from "#protocol/api/notifications.ts";
import type { Backend } from "../core/backend.ts";
import { textIn } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";

/** A notice's text as it stands, or for the language of whoever reads it. */
type Words = string | { zh: string; en: string };

export interface Notice {
  type: string;
  title: Words;
  body?: Words;
  /** What the windows need to open the notice. */
  metadata?: object;
  organizationId?: string;
  /** Takes the place of the person's last one with the same key, as it is no longer the whole truth. */
  key?: string;
  /**
   * What the notice is about, as a topic of the gateway: whoever may no longer hear that finds the notice no more
   * either.
   */
  topic?: string;
}

export interface NotificationRow extends Omit<NotificationItem, "metadata" | "is_read"> {
  user_id: string;
  metadata: string;
  is_read: number;
  topic: string | null;
}

/** Puts it into the bell of all the person's devices, where it stays until they have read it. */
export function notify(
  { db, events, now }: Pick<Backend, "db" | "events" | "now">,
  userId: string,
  { type, title, body = "", metadata = {}, organizationId, key, topic }: Notice,
): void {
  const reader = db.get<{ language: string | null }>`SELECT language FROM users WHERE id = ${userId}`;
  if (!reader) return;
  const inTheirs = (words: Words) =>
    typeof words === "string" ? words : textIn(reader.language ?? "zh", words);

  db.transaction(() => {
    const replaced = key
      ? db.all<{
          id: string;
        }>`DELETE FROM notifications WHERE user_id = ${userId} AND key = ${key} RETURNING id`
      : [];
    const id = newId(now());
    db.run`INSERT INTO notifications (id, user_id, organization_id, type, title, body, metadata, key, topic,
        created_at)
      VALUES (${id}, ${userId}, ${organizationId ?? null}, ${type}, ${inTheirs(title)}, ${inTheirs(body)},
        ${JSON.stringify(metadata)}, ${key ?? null}, ${topic ?? null}, ${isoTime(now())})`;
    const row = db.get<NotificationRow>`SELECT * FROM notifications WHERE id = ${id}`!;
    db.afterCommit(() =>
      events.publish({
        type: NOTIFICATION_EVENT.CREATED,
        payload: { notification: recordOf(row), ...(replaced[0] && { replaces: replaced[0].id }) },
        audience: { userId },
        ...(organizationId && { organizationId }),
      }),
    );
  });
}

/** Withdraws a notice that is no longer true, or whose matter has been done. */
export function withdraw({ db, events }: Pick<Backend, "db" | "events">, userId: string, key: string) {
  const gone = db.all<{ id: string }>`DELETE FROM notifications WHERE user_id = ${userId} AND key = ${key}
    RETURNING id`;
  const payload = { ids: gone.map(({ id }) => id) };
  if (gone.length > 0)
    db.afterCommit(() => events.publish({ type: NOTIFICATION_EVENT.GONE, payload, audience: { userId } }));
}

/** Changes a notice as whoever is quoted has changed their words. It is the same notice, and no news. */
export function reword(
  { db, events }: Pick<Backend, "db" | "events">,
  userId: string,
  key: string,
  body: string,
) {
  const rows = db.all<NotificationRow>`UPDATE notifications SET body = ${body}
    WHERE user_id = ${userId} AND key = ${key} AND body NOT IN ('', ${body}) RETURNING *`;
  for (const row of rows)
    db.afterCommit(() =>
      events.publish({
        type: NOTIFICATION_EVENT.CREATED,
        payload: { notification: recordOf(row) },
        audience: { userId },
        ...(row.organization_id && { organizationId: row.organization_id }),
      }),
    );
}

/** Whether what a notice tells of is closed to its reader by now. */
export const isClosed = (
  { gateway }: Pick<Backend, "gateway">,
  { user_id: userId, topic }: Pick<NotificationRow, "user_id" | "topic">,
): boolean => topic !== null && !gateway.mayHear({ userId, sessionId: "" }, topic);

/** Somebody has lost the right to this topic: windows that are open drop what they were told of it. */
export function tellClosed(backend: Pick<Backend, "db" | "events" | "gateway">, topic: string) {
  const { db, events } = backend;
  const rows = db.all<NotificationRow>`SELECT * FROM notifications WHERE topic = ${topic}`;
  for (const [userId, theirs] of Map.groupBy(rows, ({ user_id }) => user_id))
    if (isClosed(backend, theirs[0]!))
      events.publish({
        type: NOTIFICATION_EVENT.GONE,
        payload: { ids: theirs.map(({ id }) => id) },
        audience: { userId },
      });
}

export function recordOf(row: NotificationRow): NotificationItem {
  const { id, organization_id, type, title, body, metadata, is_read, created_at } = row;
  return {
    id,
    organization_id,
    type,
    title,
    body,
    metadata: JSON.parse(metadata),
    is_read: Boolean(is_read),
    created_at,
  };
}
