/*
 * Lists the refusals that memory requests can answer with, each code with its HTTP status and a
 * message in Chinese and in English.
 */
import { failuresOf } from "../core/failure.ts";

export const memoryFailure = failuresOf({
  MEMORY_DISABLED: {
    status: 409,
    zh: "记忆记录已关闭",
    en: "Notes are switched off.",
  },
  DISTILL_IN_PROGRESS: {
    status: 409,
    zh: "整理任务进行中，请稍候再试",
    en: "The portrait is being made right now. Try again in a moment.",
  },
  HOLDS_SECRET: {
    status: 400,
    zh: "内容像是密钥或密码，或含有隐藏字符，不会被记下",
    en: "This looks like a key or password, or holds hidden characters, and isn’t noted.",
  },
});
