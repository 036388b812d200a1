/*
 * Gives refusals in conversation work an HTTP status and a text in Chinese and English, which
 * forks, message reads and rewinds throw by key.
 */
import { failuresOf } from "../core/failure.ts";

/**
 * A key is what callers pass, as in `throw chatFailure("MESSAGE_GONE")`, so renaming one means
 * changing them too. Some cover more than their text says: REWIND_FINAL also answers an undo when
 * a newer rewind still stands, and MESSAGE_GONE a fork that finds no message without open calls.
 */
export const chatFailure = failuresOf({
  /** Names no session as gone: the page would forget the whole conversation. */
  MESSAGE_GONE: {
    status: 410,
    zh: "这条消息已不存在",
    en: "This message doesn’t exist any more.",
  },
  MESSAGES_CHANGED: {
    status: 409,
    zh: "对话已有变化，请重新查看后再试",
    en: "The conversation has changed. Look at it again, then try once more.",
  },
  RUNS_ELSEWHERE: {
    status: 409,
    zh: "另一台设备上的 Agent 正在此对话中工作",
    en: "An agent on another device is working in this conversation.",
  },
  SHARE_ENDED: {
    status: 403,
    zh: "此任务已不再与你共享",
    en: "This task isn’t shared with you any more.",
  },
  FILE_TOO_LARGE: {
    status: 413,
    zh: "文件过大，无法随任务一起交接",
    en: "A file is too large to be handed over with the task.",
  },
  ALREADY_CONTINUED: {
    status: 409,
    zh: "对方已在继续此任务，无法撤回",
    en: "Your colleague has already continued this task, so it can’t be taken back.",
  },
  REWIND_FINAL: {
    status: 409,
    zh: "回退后已有新消息，无法再撤销",
    en: "There are new messages since, so this can’t be undone any more.",
  },
});
