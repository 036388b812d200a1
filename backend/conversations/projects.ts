/*
 * Ties one group conversation to a project through space_id and carries the project's name, status
 * and membership over to it. Opening creates the conversation on first use and then runs the same
 * sync that later changes use. The sync does nothing while no conversation exists. It writes rows
 * first, recounts, and only then tells about who came and left.
 */
import { CONVERSATION_TYPE } from "#protocol/api/im.ts";
import type { Backend } from "../core/backend.ts";
import { memberIds } from "../projects/records.ts";
import { findProject } from "../projects/rights.ts";
import type { ProjectRow } from "../projects/schema.ts";
import { tellMembership, tellNew, tellUpdate } from "./changes.ts";
import { insertConversation } from "./groups.ts";
import { countMembers, insertPeople, membersOf, takeOut } from "./people.ts";
import { type ConversationRow, STATE } from "./schema.ts";

/** A project's own conversation, made when it is opened first. Its people are always the project's. */
export function openForProject(backend: Backend, project: ProjectRow): string {
  const { db } = backend;
  const known = find(backend, project.id);
  if (known) return known.id;
  return db.transaction(() => {
    const { id } = insertConversation(backend, {
      type: CONVERSATION_TYPE.GROUP,
      organizationId: project.organization_id,
      createdBy: "",
      name: project.name,
      spaceId: project.id,
    });
    // Shares the transaction with the insert, so a failure while adding people leaves no
    // half-filled conversation behind.
    keepWithProject(backend, project.id, memberIds(backend, project.id));
    return id;
  });
}

/** The project has changed, or who of these belongs to it. Whoever comes reads all that was said before. */
export function keepWithProject(backend: Backend, projectId: string, userIds: readonly string[] = []) {
  const { db } = backend;
  const conversation = find(backend, projectId);
  const project = conversation && findProject(backend, projectId);
  if (!project) return;
  const { no } = conversation;
  db.transaction(() => {
    // Runs before the membership check, so a rename or archiving takes effect even when userIds is
    // empty.
    keepState(backend, conversation, project);
    const [there, members] = [membersOf(db, no), memberIds(backend, projectId)].map(
      (list) => new Set(list.map((one) => (typeof one === "string" ? one : one.member_id))),
    ) as [Set<string>, Set<string>];
    // The ids are only candidates: with a and b there, b and c in the project, and a, b, c passed,
    // c joins, a leaves and b is skipped.
    const newcomers = userIds.filter((userId) => members.has(userId) && !there.has(userId));
    const gone = userIds.filter((userId) => there.has(userId) && !members.has(userId));
    if (newcomers.length + gone.length === 0) return;
    const people = newcomers.map((userId) => ({ userId, organizationId: project.organization_id }));
    insertPeople(backend, no, people, { seesAll: true });
    const left = gone.map((userId) => takeOut(backend, no, userId));
    // Neither insertPeople nor takeOut updates the stored counts, so they are recounted from the
    // rows once both are done.
    countMembers(db, no);
    tellNew(backend, no, newcomers);
    if (newcomers.length > 0) tellMembership(backend, no, "im.member.joined", newcomers);
    // takeOut lists the person before the agents they brought, so the slice holds that person
    // alone.
    for (const ids of left) tellMembership(backend, no, "im.member.left", ids, ids.slice(0, 1));
  });
}

const find = ({ db }: Backend, projectId: string) =>
  db.get<ConversationRow>`SELECT * FROM conversations WHERE space_id = ${projectId}`;

/**
 * Keeps a project's conversation in its state: it bears the project's name, is closed with it, and lies in the trash
 * with it.
 */
function keepState(backend: Backend, { no, id, name, state }: ConversationRow, project: ProjectRow) {
  const { db } = backend;
  // Trash outranks archiving: an archived project that is also trashed gives AWAY.
  const next = project.trashed_at ? STATE.AWAY : project.status === "archived" ? STATE.CLOSED : STATE.OPEN;
  if (next === state && project.name === name) return;
  db.run`UPDATE conversations SET name = ${project.name}, state = ${next} WHERE no = ${no}`;
  const facts = { name: project.name, space_name: project.name, can_send: next === STATE.OPEN };
  if (next !== STATE.AWAY) tellUpdate(backend, no, { conversation_id: id, ...facts });
}
