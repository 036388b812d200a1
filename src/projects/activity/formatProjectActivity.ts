/*
 * Turns one activity record into a translated sentence, chosen by its event type. Names and
 * metadata are first given fallbacks, so that most branches only pick a phrase and fill it in.
 * Metadata is read through one helper that yields an empty string for whatever isn't text, and the
 * branches treat that as absent. It keeps no state and fetches nothing.
 */
import type { TFunction } from "i18next";
import { PROJECT_ROLES, type ProjectActivity } from "#protocol/api/project.ts";
import { TASK_PRIORITIES } from "#protocol/api/projectTask.ts";
import { priorityLabel } from "../tasks/status.tsx";

/** What happened, as one sentence. */
export function formatProjectActivity(
  t: TFunction<["project", "organization"]>,
  { event_type, actor_id, actor_name, target_id, target_name, metadata }: Omit<ProjectActivity, "id">,
): string {
  const actor = actor_name || t("feed.somebody", "有成员");
  // Metadata values aren't sure to be strings; a number or a missing entry reads as "", and blanks
  // at the ends are cut, so " Ben " gives "Ben".
  const read = (name: string) => (typeof metadata[name] === "string" ? metadata[name].trim() : "");
  // An actor id has to be there first: two missing ids would otherwise count as equal and make the
  // event look self-inflicted.
  const isThemselves = Boolean(actor_id) && actor_id === target_id;
  // Three fallbacks for the same target name, since an unnamed member, asset or channel, and task
  // are each called something different. An empty string counts as unnamed too.
  const member = target_name || t("invitations.member", "成员");
  const thing = target_name || t("feed.untitled", "未命名");
  const task = target_name || t("feed.untitledTask", "未命名任务");
  switch (event_type) {
    case "space_created":
      return t("feed.created", "{{actor}} 创建了 Project「{{name}}」", { actor, name: target_name });
    case "member_joined":
      if (isThemselves) return t("feed.selfJoined", "{{actor}} 加入了 Project", { actor });
      return t("feed.joined", "{{actor}} 邀请 {{name}} 加入了 Project", { actor, name: member });
    case "member_left":
      if (isThemselves) return t("feed.selfLeft", "{{actor}} 退出了 Project", { actor });
      return t("feed.left", "{{actor}} 将 {{name}} 移出了 Project", { actor, name: member });
    case "member_role_changed": {
      const role = read("new_role");
      // Looking the role up in the list narrows it to a known one, so the translation key built
      // from it exists in type. An unknown role is shown as it was sent, and a missing one as
      // "新角色".
      const known = PROJECT_ROLES.find((one) => one === role);
      const label = known ? t(`organization:members.roles.${known}`) : role || t("feed.newRole", "新角色");
      return t("feed.role", "{{actor}} 将 {{name}} 的角色调整为 {{role}}", {
        actor,
        name: member,
        role: label,
      });
    }
    case "asset_created":
      return t("feed.assetCreated", "{{actor}} 新增了资产「{{name}}」", { actor, name: thing });
    case "asset_archived":
      return t("feed.assetArchived", "{{actor}} 归档了资产「{{name}}」", { actor, name: thing });
    case "asset_restored":
      return t("feed.assetRestored", "{{actor}} 恢复了资产「{{name}}」", { actor, name: thing });
    case "agent_run_started":
      return t("feed.runStarted", "{{actor}} 发起了 Agent 任务「{{name}}」", { actor, name: task });
    case "agent_run_completed":
      return t("feed.runCompleted", "{{actor}} 的 Agent 任务「{{name}}」已完成", { actor, name: task });
    case "agent_run_failed":
      return t("feed.runFailed", "{{actor}} 的 Agent 任务「{{name}}」失败了", { actor, name: task });
    case "task_created": {
      const person = read("responsible_user_name");
      // A priority outside the known list gives undefined and drops out below.
      const priority = TASK_PRIORITIES.find((one) => one === read("priority"));
      // The sentence comes first, followed by the details that are there. With "Ben" and "high" it
      // reads "Ann 创建了任务「Terms」 · 指派给 Ben · 优先级 高"; filtering before the join keeps absent details
      // from leaving stray separators.
      return [
        t("feed.taskCreated", "{{actor}} 创建了任务「{{name}}」", { actor, name: task }),
        person && t("event.assigned", "指派给 {{name}}", { name: person }),
        priority && t("feed.priority", "优先级 {{priority}}", { priority: priorityLabel(t, priority) }),
      ]
        .filter(Boolean)
        .join(" · ");
    }
    case "task_assigned":
      return t("feed.taskAssigned", "{{actor}} 指派了任务「{{name}}」", { actor, name: task });
    case "task_accepted":
      return t("feed.taskAccepted", "{{actor}} 接受了任务「{{name}}」", { actor, name: task });
    case "task_rejected":
      return t("feed.taskRejected", "{{actor}} 拒绝了任务「{{name}}」", { actor, name: task });
    case "task_completed":
      return t("feed.taskCompleted", "{{actor}} 完成了任务「{{name}}」", { actor, name: task });
    case "task_execution_configured":
      return t("feed.taskConfigured", "{{actor}} 确认了任务「{{name}}」的执行配置", { actor, name: task });
    case "task_review_requested":
      return t("feed.taskReview", "{{actor}} 完成了任务「{{name}}」的一轮 Agent 执行", { actor, name: task });
    case "settings_updated": {
      // Only a new name makes this a renaming; without one the general sentence about settings is
      // used.
      const name = read("new_name");
      return name
        ? t("feed.renamed", "{{actor}} 将 Project 改名为「{{name}}」", { actor, name })
        : t("feed.settings", "{{actor}} 更新了 Project 设置", { actor });
    }
    case "channel_created":
      return t("feed.channelCreated", "{{actor}} 创建了讨论频道「{{name}}」", { actor, name: thing });
    case "channel_archived":
      return t("feed.channelArchived", "{{actor}} 归档了讨论频道「{{name}}」", { actor, name: thing });
    case "channel_renamed": {
      // The target name stands in for a missing new name. Both ends are needed to tell the change:
      // old "a" with target "b" reads as a renaming from a to b, while without the old name the
      // sentence names only "b".
      const [before, name] = [read("old_name"), read("new_name") || target_name];
      return before && name
        ? t("feed.channelRenamedTo", "{{actor}} 将频道「{{before}}」重命名为「{{name}}」", {
            actor,
            before,
            name,
          })
        : t("feed.channelRenamed", "{{actor}} 重命名了讨论频道「{{name}}」", { actor, name: thing });
    }
    // An event type not listed above still gets a line with its actor, so the feed doesn't break
    // on it.
    default:
      return t("feed.other", "{{actor}} 有一条新动态", { actor });
  }
}
