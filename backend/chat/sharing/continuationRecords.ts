import { roleOn } from "../../access/roles.ts";
import type {
  FrozenTranscript,
  HandoffReference,
  SessionContinuationDetail,
} from "#protocol/api/sessionShare.ts";
import type { HandedOverMaterials } from "#protocol/api/taskFile.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { profilesIn } from "../../organizations/profiles.ts";
import { materialsOf } from "./materials.ts";
import type { ContinuationRow, TaskFileRow } from "./schema.ts";
import { STORED } from "./taskFiles.ts";

export const isMember = ({ sessions }: Pick<Backend, "sessions">, organizationId: string, userId: string) =>
  sessions.roleIn(organizationId, userId) !== null;

export const findContinuation = ({ db }: Pick<Backend, "db">, id: string) =>
  db.get<ContinuationRow>`SELECT * FROM session_continuations WHERE id = ${id}`;

/** The hand-over by which somebody got this task, or the one that it was copied from. */
export const originOf = ({ db }: Pick<Backend, "db">, sessionId: string) =>
  db.get<ContinuationRow>`SELECT session_continuations.* FROM chat_sessions
    JOIN session_continuations ON session_continuations.id = imported_from ->> 'source_session_id'
    WHERE chat_sessions.id = ${sessionId} AND imported_from ->> 'source' = 'colleague' AND recipient_id = user_id`;

/** A hand-over for the two who have it; to all others it doesn't exist. */
export function requireContinuation(backend: Backend, userId: string, id: string): ContinuationRow {
  const row = findContinuation(backend, id);
  const isTheirs = row && [row.owner_id, row.recipient_id].includes(userId);
  if (!isTheirs || !isMember(backend, row.organization_id, userId)) throw failure("NOT_FOUND");
  return row;
}

export function continuationDetail(
  backend: Backend,
  userId: string,
  row: ContinuationRow,
): SessionContinuationDetail {
  const { db } = backend;
  const isOwner = userId === row.owner_id;
  const people = new Map(
    profilesIn(db, row.organization_id, [row.owner_id, row.recipient_id]).map(({ id, nickname }) => [
      id,
      nickname,
    ]),
  );
  const files = db.get<{ total: number; done: number }>`SELECT count(*) AS total, count(file_id) AS done
    FROM task_files WHERE continuation_id = ${row.id}`!;
  const left = JSON.parse(row.left_files) as SessionContinuationDetail["left_files"];
  return {
    id: row.id,
    version: row.version,
    organization_id: row.organization_id,
    role: isOwner ? "owner" : "recipient",
    status: row.status,
    session_title: row.title,
    source_session_id: isOwner ? row.source_session_id : null,
    owner_user_id: row.owner_id,
    owner_display_name: people.get(row.owner_id) ?? "",
    recipient_user_id: row.recipient_id,
    recipient_display_name: people.get(row.recipient_id) ?? "",
    conversation_id: row.conversation_id,
    message_id: row.message_id,
    created_at: row.created_at,
    eligibility: { can_create: !isOwner && row.status === "open" },
    creation_status: row.creation_status,
    created_session_id: isOwner ? null : row.created_session_id,
    transfer: { status: row.transfer_status, failure: row.failure, ...files },
    delivery_status: "confirmed",
    context_status: row.context_status,
    resource_status: left.length === 0 ? "complete" : files.total > 0 ? "partial" : "unavailable",
    left_files: left,
  };
}

const REFERENCE_TYPES = { kivdoc: "document", kivdata: "table", kivslide: "slide", file: "file" } as const;

/** The frozen conversation, and what it has made; documents and tables open by their own rights. */
export function referencesOf(backend: Backend, userId: string, row: ContinuationRow): HandoffReference[] {
  const link = { message_id: null, space_id: "", organization_id: row.organization_id };
  const isOpen = row.status === "open";
  const base = { accessible: isOpen, ...(!isOpen && { denied_reason: "revoked" as const }) };
  const conversation: HandoffReference = {
    ...base,
    ref_type: "chat_session",
    title: row.title,
    resource_id: row.id,
    source_link: link,
    ...(isOpen && { frozen_snapshot: conversationOf(backend, row) }),
  };
  const made = materialsOf(backend, row.source_session_id).flatMap(
    ({ resource, title }): HandoffReference[] => {
      if (!resource) return [];
      const facts = backend.resources.facts(resource.type, resource.id);
      const mayRead = facts !== null && facts !== undefined && roleOn(backend, userId, facts) !== null;
      return [
        {
          ...(isOpen && mayRead
            ? { accessible: true }
            : {
                accessible: false,
                denied_reason: isOpen ? (facts ? "access_denied" : "deleted") : "revoked",
              }),
          ref_type: REFERENCE_TYPES[resource.type],
          title: (mayRead && facts.title) || title,
          resource_id: resource.id,
          source_link: { ...link, space_id: facts?.space_id ?? "" },
        },
      ];
    },
  );
  return [conversation, ...made];
}

/** The materials of a task for the device on which the colleague goes on. */
export function materialsFor(backend: Backend, row: ContinuationRow): HandedOverMaterials {
  const rows = backend.db.all<TaskFileRow>`SELECT * FROM task_files
    WHERE continuation_id = ${row.id} AND file_id IS NOT NULL ORDER BY id`;
  const taken = new Set(rows.map(({ path }) => path));
  const files = rows.map(({ id, path, size: size_bytes }) => {
    if (!path.startsWith(STORED)) return { id, path, size_bytes };
    const name = path.split("/").at(-1)!;
    let free = name;
    for (let count = 2; taken.has(free); count++) free = `${count} ${name}`;
    taken.add(free);
    return { id, path: free, size_bytes };
  });
  return {
    title: row.title,
    files: withoutFolder(files, row.title),
    conversation: conversationOf(backend, row),
  };
}

/** A task that was handed over before has a folder of its own, called like it. It gets another one where it goes on. */
function withoutFolder<File extends { path: string }>(files: readonly File[], title: string): File[] {
  const [folder = ""] = files[0]?.path.split("/") ?? [];
  const isOwn = folder === title || folder.replace(/ \d+$/, "") === title;
  return isOwn && files.every(({ path }) => path.startsWith(`${folder}/`))
    ? files.map((file) => ({ ...file, path: file.path.slice(folder.length + 1) }))
    : [...files];
}

export const conversationOf = ({ db }: Pick<Backend, "db">, { id }: ContinuationRow): FrozenTranscript =>
  JSON.parse(
    db.get<{ conversation: string }>`SELECT conversation FROM frozen_conversations
      WHERE continuation_id = ${id}`!.conversation,
  );
