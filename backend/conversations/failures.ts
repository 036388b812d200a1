/*
 * Holds the failures special to conversations, each with its HTTP status and its words in Chinese
 * and English. Other modules call the result with a code and throw what they get.
 */
import type { IMErrorCode } from "#protocol/api/im.ts";
import { IM_LIMITS } from "#protocol/api/im.ts";
import { failuresOf } from "../core/failure.ts";

/**
 * BLOCKED doesn't say that somebody set a block, since it goes to the person who was blocked.
 * INVITATION_ANSWERED also covers an invitation that doesn't exist or isn't this person's to
 * answer, so the reply doesn't tell these cases apart. Limits are put into the texts from
 * `IM_LIMITS`, so the words follow when a number changes.
 */
export const conversationFailure = failuresOf<IMErrorCode>({
  READ_ONLY: {
    status: 403,
    zh: "对方已不在组织中，无法再发送消息",
    en: "They’re no longer in the organization, so nothing can be sent here.",
  },
  BLOCKED: { status: 403, zh: "消息无法送达", en: "This message can’t be delivered." },
  NOT_A_CONTACT: {
    status: 403,
    zh: "你们已不是联系人，无法发消息",
    en: "You’re no longer contacts, so you can’t write here.",
  },
  INVITATION_ANSWERED: {
    status: 409,
    zh: "该邀请已被处理",
    en: "This invitation is no longer open.",
  },
  OWN_NUMBER: { status: 409, zh: "不能添加自己", en: "You can’t add yourself." },
  GROUP_FULL: {
    status: 409,
    zh: `群组最多 ${IM_LIMITS.people} 人、${IM_LIMITS.agents} 个 Agent`,
    en: `A group has room for ${IM_LIMITS.people} people and ${IM_LIMITS.agents} agents.`,
  },
  AGENT_ALREADY_THERE: {
    status: 409,
    zh: "该 Agent 已在群组中",
    en: "This agent is already in the group.",
  },
  AGENTS_STAY_INSIDE: {
    status: 409,
    zh: "有外部联系人的会话中不能使用 Agent",
    en: "Agents can’t take part in conversations with people outside the organization.",
  },
  REACTION_LIMIT: {
    status: 409,
    zh: `一条消息最多 ${IM_LIMITS.reactions} 种表情`,
    en: `A message can have ${IM_LIMITS.reactions} different reactions.`,
  },
  PIN_LIMIT: {
    status: 409,
    zh: `最多置顶 ${IM_LIMITS.pins} 条消息`,
    en: `Up to ${IM_LIMITS.pins} messages can be pinned.`,
  },
  RECALL_TIMEOUT: {
    status: 409,
    zh: `消息发送超过 ${IM_LIMITS.recallHours} 小时，无法再修改`,
    en: `Messages can be changed for ${IM_LIMITS.recallHours} hours.`,
  },
  MESSAGE_TOO_LONG: {
    status: 413,
    zh: `消息最多 ${IM_LIMITS.content} 个字符`,
    en: `A message can have ${IM_LIMITS.content} characters.`,
  },
});
