/*
 * Connects the shared comments section to the comments of one task. Pages are read through a query
 * keyed by the task's id, and posting and deleting both end by invalidating that query, so the
 * list shown comes from the server again. A change of the task's version triggers the same
 * reading, which is how comments written by others arrive.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useEffect, useEffectEvent, useMemo, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { CreateCommentRequest } from "#protocol/api/comment.ts";
import { PROJECT_TASK } from "#protocol/api/projectTask.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { CommentsSection } from "#src/sharing/commentsSection.tsx";
import { mentionCandidate } from "#src/sharing/mentionCandidate.ts";
import { useCommentPages } from "#src/sharing/useCommentPages.ts";
import { useCommentWork } from "#src/sharing/useCommentWork.ts";
import { TitledCard } from "#src/ui/page.tsx";
import { useProjectMembers } from "../queries.ts";
import type { TaskPart } from "./taskPage.tsx";

/** What the project's members say about the task. */
export function TaskComments({ project, task }: TaskPart) {
  const { t } = useTranslation(["project", "record"]);
  const client = useQueryClient();
  const { members } = useProjectMembers(project.id);
  // Kept until the members change, so that a render for another reason hands the section the same
  // array.
  const candidates = useMemo(() => members.map(({ user }) => mentionCandidate(user)), [members]);
  const key = ["project-task-comments", task.id];
  // The error is taken out of the rest because the section wants a readable text, not the failure
  // itself; the remaining fields are passed on as they are.
  const { error, ...list } = useCommentPages({
    queryKey: key,
    read: (query) => apiService.call(PROJECT_TASK.COMMENTS(project.id, task.id), { query: { ...query } }),
  });
  // With cancelRefetch off, a reading already under way is kept instead of being started over.
  // This matters because one comment can ask twice: once after the request and once through the
  // new task version.
  const changed = () => client.invalidateQueries({ queryKey: key }, { cancelRefetch: false });
  // An effect event sees the current key without being a dependency, so the effect below runs for
  // a new version and not for each new key array.
  const readAgain = useEffectEvent(() => void changed());
  // Starts at the version first rendered, so mounting causes no second reading beside the query's
  // own first one. From version 4 to 5 the ref differs, is moved to 5, and one reading follows.
  const readAt = useRef(task.version);
  // a comment changes the task's version, whoever wrote it; what was loaded of earlier ones stays
  useEffect(() => {
    if (readAt.current === task.version) return;
    readAt.current = task.version;
    readAgain();
  }, [task.version]);
  const { deletingIds, onDelete } = useCommentWork({
    remove: (id) =>
      apiService
        .call(PROJECT_TASK.DELETE_COMMENT(project.id, task.id, id), { method: "DELETE" })
        .then(changed),
    // Comments on a task have no status to set here, but the hook is given a function all the
    // same, so this one does nothing.
    setStatus: async () => undefined,
  });
  const submit = async (comment: CreateCommentRequest) => {
    // The post must finish before the list is invalidated, or the reading could miss the new
    // comment. If it fails, the error goes to the section through the rejected promise and nothing
    // is read again.
    await apiService.call(PROJECT_TASK.COMMENT(project.id, task.id), { body: comment });
    await changed();
  };
  return (
    <TitledCard title={t("comment", "留评论")} aside={t("commentVisible", "所有 Project 成员可见")}>
      <div className="flex flex-col px-4 pb-3">
        <CommentsSection
          candidates={candidates}
          draftKey={`project-task:${task.id}`}
          isReadOnly={project.is_archived}
          onSubmit={submit}
          deletingIds={deletingIds}
          onDelete={onDelete}
          {...list}
          error={error && failureText(error, t("record:comments.loadFailed", "加载评论失败"))}
        />
      </div>
    </TitledCard>
  );
}
