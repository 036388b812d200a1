/*
 * Derives what the task page displays from a task record and its history events, without requests
 * or state. Task lists may carry just the latest run while a fuller record has its conversations,
 * so the functions accept both and give the same shape. Event descriptions take their values from
 * the event's payload first and fall back to the task as it is now. Session lookup goes through
 * the same conversation list, so links in the history agree with the list of runs.
 */
import type { TFunction } from "i18next";
import type {
  ProjectTaskEvent,
  ProjectTaskRecord,
  TaskResultItem,
  TaskRunConversation,
  TaskRunStatus,
} from "#protocol/api/projectTask.ts";
import { plaintextFromMarkdown } from "#protocol/docs/plaintext.ts";
import { labelled } from "#src/services/phrases.ts";
import { priorityLabel } from "./status.tsx";

/** What a task's page reads from the task and its history. */

export const isActiveRun = (status: TaskRunStatus): boolean =>
  status === "preparing" || status === "pending" || status === "running";

/**
 * The conversations in which agents have worked on a task, the newest first. Lists of tasks only know the latest one.
 */
export function listTaskConversations(task: ProjectTaskRecord | null): readonly TaskRunConversation[] {
  if (!task) return [];
  // An empty list counts as no list, so the latest run is still used. Otherwise the task's own
  // array is returned uncopied and must not be changed by callers.
  if (task.conversations?.length) return task.conversations;
  const run = task.latest_run;
  if (!run) return [];
  const { status, rerun_of_id, created_at } = run;
  // Imitates a listed conversation from the run alone. The title is unknown and left empty, which
  // makes the display fall back to the kind. A pending run becomes an active "execution"; one with
  // status "preparing" becomes an active "preparation".
  return [
    {
      session_id: run.chat_session_id,
      run_id: run.id,
      kind: status === "preparing" ? "preparation" : "execution",
      run_status: status,
      rerun_of_id,
      title: "",
      is_active: isActiveRun(status),
      created_at,
    },
  ];
}

/** What came out: of the latest run, or what was handed over once the task is done. */
export function listTaskResultItems(task: ProjectTaskRecord | null): readonly TaskResultItem[] {
  if (!task) return [];
  // Until the task is done, the results are candidates of its latest run; without a run there are
  // none.
  if (task.work_status !== "done") return task.latest_run?.result_items ?? [];
  // Deliverables without a resource_id have nothing to open and are dropped. The spread comes
  // first so that the id set after it wins over any id the item itself has.
  return task.deliverables
    .filter(({ resource_id }) => resource_id)
    .map((item) => ({ ...item, id: item.context_item_id, resource_type: item.item_type }));
}

/** What a line of the task's history tells beside its name. */
export function describeTaskEvent(
  t: TFunction<"project">,
  { event_type, payload }: Pick<ProjectTaskEvent, "event_type" | "payload">,
  task: ProjectTaskRecord,
): string[] {
  // Payload values are untyped. Anything but a string reads as "", so the || fallbacks after it
  // work for missing and wrongly typed values alike.
  const read = (name: string) => (typeof payload[name] === "string" ? payload[name] : "");
  // An empty value gives an empty string instead of a bare label, and the filter at the end
  // removes it.
  const line = (label: string, value: string) => value && labelled(label, value);
  const lines = (): string[] => {
    switch (event_type) {
      case "created":
        return [
          line(t("task.title", "任务"), read("title") || task.title),
          assignmentLine(),
          line(
            t("priority", "优先级"),
            priorityLabel(t, (read("priority") || task.priority) as ProjectTaskRecord["priority"]) ??
              read("priority"),
          ),
          line(t("createProjectDialog.descriptionLabel", "描述"), read("description")),
        ];
      case "assigned":
        return [assignmentLine()];
      case "rejected":
        return [read("reason")];
      case "execution_configured":
        return [
          line("Agent", read("agent_name") || (task.selected_agent?.name ?? "")),
          line(t("workspace", "工作空间"), read("workspace_name") || (task.project_workspace?.name ?? "")),
        ];
      case "result_accepted": {
        // A missing count falls back to the task's deliverables. Something that is no number
        // becomes NaN, for which the comparison with 0 is false, so no line is shown.
        const count = Number(payload["deliverables"] ?? task.deliverables.length);
        return [
          line(
            t("event.conclusion", "结论"),
            plaintextFromMarkdown(read("result_summary") || task.result_summary),
          ),
          count > 0 ? t("event.deliverables", "发布交付物 {{count}} 项", { count }) : "",
        ];
      }
      case "result_visibility_changed": {
        // The new visibility is looked for under two payload names before the task's present one
        // is used. Everything other than "project_preview" is told as hidden.
        const visibility = read("result_visibility") || read("to") || task.result_visibility;
        return [
          visibility === "project_preview"
            ? t("event.shown", "已先给大家看结果摘要与候选产物（放开≠完成）")
            : t("event.hidden", "已收回预览，结果仅责任人可见"),
        ];
      }
      default:
        return [];
    }
  };

  function assignmentLine(): string {
    const name = read("responsible_user_name") || task.responsible_user.name;
    if (!name) return "";
    // Must be exactly true; a string "true" in the payload does not count. Taking a task oneself
    // is told before the pending state is considered.
    const isOwn = payload["self_assigned"] === true;
    const isPending = (read("assignment_status") || task.assignment_status) === "pending";
    if (isOwn) return t("event.assignedToSelf", "指派给 {{name}}（自己接受）", { name });
    // The note that confirmation is awaited belongs to the creation. An "assigned" event with a
    // pending status names the person without it.
    return isPending && event_type === "created"
      ? t("event.assignedPending", "指派给 {{name}}（待确认）", { name })
      : t("event.assigned", "指派给 {{name}}", { name });
  }
  return lines().filter(Boolean);
}

/** The conversation of which a line of the history tells; nothing where there is none, or none that one may open. */
export function resolveTaskEventSessionId(
  { event_type, payload }: Pick<ProjectTaskEvent, "event_type" | "payload">,
  task: ProjectTaskRecord,
): string | null {
  const named = payload["chat_session_id"];
  // A session named by the event wins for each type of event, even one that is otherwise not tied
  // to a run.
  if (typeof named === "string" && named) return named;
  if (event_type !== "run_started" && event_type !== "run_prepared") return null;
  const runId = payload["run_id"];
  // Strict comparison, so an event without a run_id matches no listed conversation and goes on to
  // the latest run.
  const conversation = listTaskConversations(task).find(({ run_id }) => run_id === runId);
  // A listed run settles the matter: if its session id is empty the answer is null, and the latest
  // run is not tried.
  if (conversation) return conversation.session_id || null;
  const run = task.latest_run;
  // The latest run may answer for an event that names no run or names this very one. For an event
  // about "r1" while the latest run is "r2", null is returned so that the link does not open the
  // wrong conversation.
  return (!runId || runId === run?.id) && run?.chat_session_id ? run.chat_session_id : null;
}
