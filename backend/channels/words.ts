import type { AgentReplyFailure } from "#protocol/api/im.ts";

/** What people read on the platform when no agent has written it. */
export const CHANNEL_WORDS = {
  stranger: {
    zh: "这个 Agent 只回答受邀的人。请向邀请你的人索取配对码，然后发送到这里。",
    en: "This agent answers people who were invited. Ask whoever told you about it for a code, and send it here.",
  },
  welcome: { zh: "配对成功，现在可以开始提问了。", en: "You’re in. What would you like to know?" },
  onlyText: { zh: "目前只能阅读文字消息。", en: "Only text can be read here so far." },
  tooMany: { zh: "消息太多了，请稍后再试。", en: "That’s a lot at once. Please try again later." },
  away: {
    zh: "Agent 所在的电脑现在不在线，请稍后再试。",
    en: "The computer on which this agent works is offline. Please try again later.",
  },
  notAllowed: {
    zh: "这需要得到允许，但没有人回应。请稍后再试。",
    en: "This needed somebody’s permission, and nobody answered. Please try again later.",
  },
  noModel: {
    zh: "现在无法回答，请稍后再试。",
    en: "No answer is possible right now. Please try again later.",
  },
  failed: { zh: "没能完成回答，请再试一次。", en: "The answer couldn’t be finished. Please try again." },
} as const;

export const wordsOfFailure = (why: AgentReplyFailure | undefined) =>
  CHANNEL_WORDS[(why && KNOWN[why]) ?? "failed"];

const KNOWN: Partial<Record<AgentReplyFailure, keyof typeof CHANNEL_WORDS>> = {
  device_offline: "away",
  not_allowed: "notAllowed",
  model: "noModel",
};
