import type { MessageMentions } from "#protocol/api/im.ts";
import type { IMConversationMember } from "./conversations.ts";
import { isAgentMember } from "./members.ts";
import { MENTION_MARKUP } from "./messages.ts";

export type MentionTarget = { kind: "all" } | { kind: "user" | "agent"; id: string };

/** Names that mean everybody, also when they are typed by hand. */
export const MENTION_ALL = ["所有人", "Everyone", "everyone"].map((name) => ({
  name,
  target: { kind: "all" } as const,
}));

/** The address of a mention, which stands in the text as `[@Ann](mention:user/ID)`. */
export const mentionHref = (target: MentionTarget): string =>
  `mention:${target.kind === "all" ? "all" : `${target.kind}/${target.id}`}`;

/** A name with a bracket would end the link too early. */
export const mentionMarkup = (name: string, target: MentionTarget): string =>
  `[@${name.replaceAll(/[[\]\\]/g, "")}](${mentionHref(target)})`;

export type MentionSegment =
  | { type: "text"; value: string }
  /** `markdown` is the whole of it, `label` begins with "@". */
  | { type: "mention"; markdown: string; label: string; href: string };

const ENDS_NAME = "(?=$|[\\s,;.!?，。！？、；：])";

export function splitMentionSegments(text: string): MentionSegment[] {
  const segments: MentionSegment[] = [];
  let end = 0;
  for (const match of text.matchAll(MENTION_MARKUP)) {
    if (match.index > end) segments.push({ type: "text", value: text.slice(end, match.index) });
    segments.push({ type: "mention", markdown: match[0], label: match[1]!, href: match[2]! });
    end = match.index + match[0].length;
  }
  if (end < text.length || segments.length === 0) segments.push({ type: "text", value: text.slice(end) });
  return segments;
}

/** The mentions that were chosen from the list, each once. */
export function extractMentions(text: string): Required<MessageMentions> {
  const users = new Set<string>();
  const agents = new Set<string>();
  let mentionsAll = false;
  for (const segment of splitMentionSegments(text)) {
    if (segment.type === "text") continue;
    const [, kind, id = ""] = /^mention:(\w+)\/?(.*)$/.exec(segment.href)!;
    if (kind === "all") mentionsAll = true;
    else (kind === "agent" ? agents : users).add(id);
  }
  return { mentioned_user_ids: [...users], mentioned_agent_ids: [...agents], mention_all: mentionsAll };
}

/**
 * The people whom a message calls, also by mentions that were typed by hand, as long as only one member has the name.
 */
export function resolveMessageMentions(
  text: string,
  members: readonly IMConversationMember[],
): Required<MessageMentions> {
  const names = members.map(getMemberMentionName);
  const targets = members.flatMap((member, place) => {
    const name = names[place]!;
    const id = member.user_id ?? member.agent_id;
    if (!id || names.indexOf(name) !== names.lastIndexOf(name)) return [];
    return { name, target: { kind: isAgentMember(member) ? "agent" : "user", id } as const };
  });
  // nobody is called everybody, whatever they call themselves
  return extractMentions(linkMentions(text, [...MENTION_ALL, ...targets]));
}

export const getMemberMentionName = ({
  nickname,
  username,
  agent_id,
  user_id,
}: Pick<IMConversationMember, "nickname" | "username" | "agent_id" | "user_id">): string =>
  nickname || username || agent_id || user_id || "";

const literally = (text: string) => text.replaceAll(/[\\^$.*+?()[\]{}|/-]/g, "\\$&");

/**
 * Names typed by hand become mentions like those chosen from the list, so that they show as such. Code and links stay as
 * they are.
 */
export function linkMentions(
  text: string,
  targets: readonly { name: string; target: MentionTarget }[],
): string {
  // "Li Lei" before "Li"
  const sorted = targets
    .filter(({ name }) => name)
    .toSorted((one, other) => other.name.length - one.name.length);
  if (sorted.length === 0 || !text.includes("@")) return text;
  const names = sorted.map(({ name }) => literally(name)).join("|");
  const pattern = new RegExp(`${CODE_OR_LINK}|@(${names})${ENDS_NAME}`, "g");
  return text.replaceAll(pattern, (whole, name: string | undefined) => {
    const found = name === undefined ? undefined : sorted.find((other) => other.name === name);
    return found ? mentionMarkup(found.name, found.target) : whole;
  });
}

/** Where nothing may be put in. */
export const CODE_OR_LINK = "```[^]*?(?:```|$)|`[^`\\n]+`|\\[[^\\]]*\\]\\([^)]*\\)|https?:\\/\\/\\S+";
