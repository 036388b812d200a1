import {
  PROJECT_EVENT,
  PROJECT_TOPIC_PREFIX,
  type ProjectInvitationPayload,
  type ProjectMembersPayload,
  projectTopic,
} from "#protocol/api/project.ts";
import type { SpaceListChangedPayload } from "#protocol/api/workspace.ts";
import { RESOURCE_TOPIC_PREFIX } from "#protocol/gateway.ts";
import type { Backend } from "../core/backend.ts";
import { announceSpace } from "../workspaces/announce.ts";
import { memberIds } from "./records.ts";
import type { ProjectRow } from "./schema.ts";

/** Tells all members that the project is another one now, or these people alone. */
export function announceProject(
  backend: Backend,
  { id, organization_id }: ProjectRow,
  action: SpaceListChangedPayload["action"],
  people = memberIds(backend, id),
) {
  backend.db.afterCommit(() => {
    for (const user_id of people) announceSpace(backend, { id, organization_id, user_id }, action);
  });
}

/**
 * Tells a person that they belong to a project in another way than before, or no longer: what they may hear and do
 * there is asked anew.
 */
export function announcePeople(backend: Backend, { id, organization_id }: ProjectRow, userId: string) {
  const { db, events, hooks } = backend;
  hooks.run("projectRoleChanged", { projectId: id, userId });
  reviewTopics(backend, id);
  db.afterCommit(() =>
    events.publish({
      type: PROJECT_EVENT.MEMBERS_CHANGED,
      payload: { project_id: id } satisfies ProjectMembersPayload,
      audience: { topic: projectTopic(id) },
      organizationId: organization_id,
    }),
  );
}

/** Ends what people hear of a project in which they may no longer read. */
export function reviewTopics({ db, gateway }: Pick<Backend, "db" | "gateway">, projectId: string) {
  db.afterCommit(() => {
    gateway.reviewTopics(PROJECT_TOPIC_PREFIX, projectId);
    gateway.reviewTopics(RESOURCE_TOPIC_PREFIX, projectId);
  });
}

export function announceInvitation(
  { db, events }: Pick<Backend, "db" | "events">,
  { id, organization_id }: ProjectRow,
  userId: string,
  isNew: boolean,
) {
  const payload: ProjectInvitationPayload = { organization_id, project_id: id, is_new: isNew };
  db.afterCommit(() =>
    events.publish({
      type: PROJECT_EVENT.INVITATION,
      payload,
      audience: { userId },
      organizationId: organization_id,
    }),
  );
}
