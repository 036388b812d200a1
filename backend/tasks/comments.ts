/*
 * Serves the HTTP routes that list, add and delete comments on a project task. Each handler goes
 * through one admission step, which checks the project and the task and builds the place and
 * commenter that the general comment functions expect. Adding and deleting also save the task
 * itself in the same transaction, which is how open windows learn that its comments changed.
 * People mentioned in a new comment are notified within that transaction too.
 */
import type { Context } from "hono";
import { z } from "zod";
import { COMMENT_MAX_LENGTH } from "#protocol/api/comment.ts";
import { projectTopic } from "#protocol/api/project.ts";
import { PROJECT_TASK } from "#protocol/api/projectTask.ts";
import { mentionKey, quoted } from "../comments/mentions.ts";
import type { Commenter, CommentPlace } from "../comments/place.ts";
import { readComment, readComments } from "../comments/readComments.ts";
import { addComment, deleteComment } from "../comments/writeComments.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { notify } from "../notifications/notify.ts";
import { personIn } from "../projects/people.ts";
import { projectRoleOf, requireProject, resourceRoleIn } from "../projects/rights.ts";
import type { ProjectRow } from "../projects/schema.ts";
import { findTask, save } from "./changes.ts";
import { TASK_PLACE } from "./records.ts";
import type { TaskRow } from "./schema.ts";

/**
 * Query values arrive as text, hence the coerced limit. A body is trimmed before its length is
 * checked, so one of spaces alone is refused.
 */
const requests = {
  list: z.object({
    status: z.enum(["open", "resolved"]).optional(),
    limit: z.coerce.number().int().min(0).max(200).optional(),
    anchor: z.string().optional(),
    before: z.string().optional(),
  }),
  create: z.object({
    body: z.string().trim().min(1).max(COMMENT_MAX_LENGTH),
    parent_id: z.string().optional(),
    mention_user_ids: z.array(z.string()).max(100).optional(),
    client_request_id: z.string().max(100).optional(),
  }),
};

/** What a project's members say about a task. */
export function serveComments(backend: Backend) {
  const { api, db, sessions } = backend;

  api.get(route(PROJECT_TASK.COMMENTS, "id", "task"), (c) => {
    const query = readQuery(c, requests.list);
    const { place, commenter } = admit(c);
    const page = readComments(backend, place, commenter, query as Parameters<typeof readComments>[3]);
    return answer<typeof PROJECT_TASK.COMMENTS>(c, page);
  });

  api.post(route(PROJECT_TASK.COMMENT, "id", "task"), async (c) => {
    const request = await readBody(c, requests.create);
    // Comes after the wait for the body on purpose: the save below writes the whole task row back,
    // and a row read before the wait could undo a change made meanwhile.
    const { project, task, place, commenter } = admit(c);
    const id = db.transaction(() => {
      const added = addComment(backend, place, commenter, {
        body: request.body,
        parentId: request.parent_id,
        mentions: request.mention_user_ids ?? [],
        clientRequestId: request.client_request_id,
      });
      // A mentioned person without a role in the project gets no notification, though the comment
      // is still added.
      for (const userId of added.mentioned)
        if (projectRoleOf(backend, userId, project.id))
          tellMentioned(project, task, userId, { ...added, body: request.body, by: commenter.who.userId });
      // No field of the task differs, but saving raises its version and update time and publishes
      // the invalidation after the commit. An edit prepared against version 4 is thus refused as a
      // conflict once a comment has made it 5.
      save(backend, task);
      return added.id;
    });
    return answer<typeof PROJECT_TASK.COMMENT>(c, readComment(backend, place, commenter, id));
  });

  api.delete(route(PROJECT_TASK.DELETE_COMMENT, "id", "task", "comment"), (c) => {
    const { task, place, commenter } = admit(c);
    db.transaction(() => {
      deleteComment(backend, place, commenter, pathId(c, "comment"));
      save(backend, task);
    });
    return answer<typeof PROJECT_TASK.DELETE_COMMENT>(c);
  });

  // The task is looked up within the project of the path, so the id of a task in another project
  // ends in NOT_FOUND. Without a resource role the commenter counts as a viewer.
  function admit(c: Context) {
    const who = sessions.actor(c.req);
    const { project } = requireProject(backend, who.userId, pathId(c, "id"));
    const task = findTask(backend, project.id, pathId(c, "task"));
    if (!task) throw failure("NOT_FOUND");
    const place: CommentPlace = {
      organization_id: project.organization_id,
      type: TASK_PLACE,
      id: task.id,
      part: "",
    };
    const role = resourceRoleIn(backend, who.userId, project.id) ?? "viewer";
    const commenter: Commenter = { who, role, isClosed: project.status === "archived" };
    return { project, task, place, commenter };
  }

  function tellMentioned(
    project: ProjectRow,
    task: TaskRow,
    userId: string,
    comment: { id: string; body: string; by: string },
  ) {
    const { name } = personIn(backend, project, comment.by);
    // Keyed by the comment, where the notices about assignments and answers are keyed by the task.
    notify(backend, userId, {
      type: "project_task",
      title: {
        zh: `${name} 在任务「${task.title}」的评论中提到了你`,
        en: `${name} mentioned you in a comment on the task “${task.title}”`,
      },
      body: quoted(comment.body),
      metadata: {
        event: "mentioned",
        project_id: project.id,
        task_id: task.id,
        task_title: task.title,
        comment_id: comment.id,
        by_name: name,
      },
      organizationId: project.organization_id,
      key: mentionKey(comment.id),
      topic: projectTopic(project.id),
    });
  }
}
