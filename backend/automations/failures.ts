/*
 * Gives the refusals of automation requests their status and their words in Chinese and English;
 * the routes throw them by code.
 */
import { failuresOf } from "../core/failure.ts";

/**
 * 400 faults the schedule as sent, 409 the state it meets: readTrigger turns "often" into
 * TOO_OFTEN, while enable throws TIME_PASSED when a trigger other than "manual" has no first time
 * left.
 */
export const automationFailure = failuresOf({
  SCHEDULE_INVALID: {
    status: 400,
    zh: "执行时间无效，请重新设置",
    en: "This isn’t a valid schedule. Set it again.",
  },
  TOO_OFTEN: {
    status: 400,
    zh: "两次执行至少间隔 1 分钟",
    en: "There must be at least a minute between two runs.",
  },
  TIME_PASSED: {
    status: 409,
    zh: "执行时间已过，请先选择新的时间",
    en: "Its time has passed. Choose a new one first.",
  },
  ALREADY_RUNNING: { status: 409, zh: "任务正在执行中", en: "This task is already running." },
  AGENT_RESTS: {
    status: 409,
    zh: "它的 AI 分身已停用，请先恢复",
    en: "Its AI agent is deactivated. Restore it first.",
  },
  NO_WORKSPACE: {
    status: 409,
    zh: "请先为任务选择 Agent 和工作空间",
    en: "Choose an Agent and a Workspace for this task first.",
  },
});
