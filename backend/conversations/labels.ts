/*
 * Keeps a person's own labels within an organisation and attaches them to conversations. The
 * routes take the user from the session, and the statements that return or change a label match on
 * that user's id, so somebody else's label is answered like one that doesn't exist. Creating and
 * updating both answer through `recordOf`, which reads the row back together with its conversation
 * count. `setLabels` stands apart from the routes: it gets a seat and replaces what that person
 * has put on the conversation.
 */
import { z } from "zod";
import { IM, IM_LIMITS, type LabelRecord } from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { requireRole } from "../organizations/rights.ts";
import type { Seat } from "./seats.ts";

/**
 * Trimming comes before the length checks, so a name of blanks alone fails, and the comparisons
 * below see the trimmed text.
 */
const name = z.string().trim().min(1).max(IM_LIMITS.labelName);
/**
 * `#1A2b3c` passes in either case; the short form `#abc` and eight digits don't.
 */
const color = z.string().regex(/^#[0-9a-f]{6}$/i);

const requests = {
  list: z.object({ organization_id: z.string() }),
  create: z.object({ organization_id: z.string(), name, color }),
  update: z.object({ name, color }).partial(),
};

/** Labels, by which each person orders their own conversations. */
export function serveLabels(backend: Backend) {
  const { api, db, sessions, now } = backend;

  api.get(IM.LABELS, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id: organizationId } = readQuery(c, requests.list);
    requireRole(backend, organizationId, userId);
    return answer<typeof IM.LABELS>(c, { labels: labelsOf(userId, organizationId) });
  });

  api.post(IM.CREATE_LABEL, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const label = await readBody(c, requests.create);
    requireRole(backend, label.organization_id, userId);
    const labels = labelsOf(userId, label.organization_id);
    // `>=`, because the new label isn't among the counted ones yet. Names are compared exactly, so
    // "Work" and "work" can stand side by side.
    if (labels.length >= IM_LIMITS.labels || labels.some((known) => known.name === label.name))
      throw failure("VALIDATION_ERROR");
    const id = newId(now());
    db.run`INSERT INTO im_labels (id, organization_id, user_id, name, color)
      VALUES (${id}, ${label.organization_id}, ${userId}, ${label.name}, ${label.color})`;
    return answer<typeof IM.CREATE_LABEL>(c, recordOf(userId, id));
  });

  api.patch(route(IM.UPDATE_LABEL, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const id = pathId(c, "id");
    // Both statements below lean on null for a field that wasn't sent: a comparison with NULL
    // matches no row, so a change of colour alone finds no clash, and `coalesce` keeps the stored
    // value.
    const { name: newName = null, color: newColor = null } = await readBody(c, requests.update);
    const isTaken = db.get`SELECT 1 FROM im_labels AS other JOIN im_labels AS own USING (organization_id, user_id)
      WHERE own.id = ${id} AND other.id <> ${id} AND other.name = ${newName}`;
    if (isTaken) throw failure("VALIDATION_ERROR");
    db.run`UPDATE im_labels SET name = coalesce(${newName}, name), color = coalesce(${newColor}, color)
      WHERE id = ${id} AND user_id = ${userId}`;
    // Where the update matched no row of this person, this is what throws NOT_FOUND.
    return answer<typeof IM.UPDATE_LABEL>(c, recordOf(userId, id));
  });

  api.delete(route(IM.DELETE_LABEL, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const isGone = db.run`DELETE FROM im_labels WHERE id = ${pathId(c, "id")} AND user_id = ${userId}`;
    if (!isGone) throw failure("NOT_FOUND");
    return answer<typeof IM.DELETE_LABEL>(c);
  });

  function labelsOf(userId: string, organizationId: string): LabelRecord[] {
    return db.all<LabelRow>`SELECT id, name, color,
        (SELECT count(*) FROM im_labelled WHERE label_id = id) AS conversation_count
      FROM im_labels WHERE organization_id = ${organizationId} AND user_id = ${userId} ORDER BY id`.map(
      toRecord,
    );
  }

  function recordOf(userId: string, id: string): LabelRecord {
    const row = db.get<LabelRow>`SELECT id, name, color,
        (SELECT count(*) FROM im_labelled WHERE label_id = id) AS conversation_count
      FROM im_labels WHERE id = ${id} AND user_id = ${userId}`;
    if (!row) throw failure("NOT_FOUND");
    return toRecord(row);
  }
}

type LabelRow = Omit<LabelRecord, "is_system">;
const toRecord = (row: LabelRow): LabelRecord => ({ ...row, is_system: false });

/** The conversation bears these from now on, of this person's own ones. */
export function setLabels(
  { db }: Backend,
  { conversation, member, userId }: Seat,
  labelIds: readonly string[],
) {
  const ids = JSON.stringify(labelIds);
  // Takes off this person's labels only; those that others gave the same conversation stay. An
  // empty list therefore just clears.
  db.run`DELETE FROM im_labelled WHERE no = ${conversation.no}
    AND label_id IN (SELECT id FROM im_labels WHERE user_id = ${userId})`;
  // Selecting from `im_labels` instead of inserting the given ids drops unknown ids, other
  // people's and those of another organisation without an error, and an id given twice yields one
  // row.
  db.run`INSERT INTO im_labelled (no, label_id) SELECT ${conversation.no}, id FROM im_labels
    WHERE user_id = ${userId} AND organization_id = ${member.organization_id}
      AND id IN (SELECT value FROM json_each(${ids}))`;
}
