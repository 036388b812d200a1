import type { ProjectTaskErrorCode } from "#protocol/api/projectTask.ts";
import { failuresOf } from "../core/failure.ts";

export const taskFailure = failuresOf<ProjectTaskErrorCode>({
  NOT_RESPONSIBLE: {
    status: 403,
    zh: "只有该任务的负责人可以执行此操作",
    en: "Only the person who takes care of this task can do that.",
  },
  TASK_NOT_ACCEPTED: { status: 409, zh: "请先接受该任务", en: "Accept the task first." },
  TASK_NOT_CONFIGURED: {
    status: 409,
    zh: "请先为该任务选择 Agent 和工作空间",
    en: "Choose an agent and a workspace for this task first.",
  },
  TASK_RUN_ACTIVE: {
    status: 409,
    zh: "Agent 正在执行该任务，请等待其结束或先停止",
    en: "An agent is working on this task. Wait until it has finished, or stop it.",
  },
  TASK_CLOSED: {
    status: 409,
    zh: "该任务已结束，重新打开后才能继续",
    en: "This task is closed. Reopen it to go on.",
  },
});

/** What everybody in the project may read about a run that failed: nothing of its words. */
export const RUN_FAILURES: Record<string, { zh: string; en: string }> = {
  INTERRUPTED: {
    zh: "执行中断：Agent 所在的设备已离线",
    en: "It broke off: the device on which the agent works went offline.",
  },
  NETWORK_ERROR: { zh: "无法连接到模型服务", en: "The model’s service couldn’t be reached." },
  SERVER_ERROR: { zh: "模型服务出错", en: "The model’s service had a problem." },
  RATE_LIMITED: { zh: "模型服务繁忙", en: "The model’s service was too busy." },
  USAGE_LIMIT: { zh: "负责人的用量额度已用完", en: "The usage limit of the person in charge was reached." },
};
export const ANY_FAILURE = { zh: "Agent 未能完成执行", en: "The agent couldn’t finish its work." };
