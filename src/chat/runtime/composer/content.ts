import type { ChatAttachment, ComposerContextRef } from "../types.ts";

/** What stands in a composer. */
export interface ComposerContent extends MessageContent {
  /** Messages that came back while something else stood here, the latest last. */
  returned: readonly MessageContent[];
  /** What was sent last and may have arrived: sent again it has the same id, and no agent gets it twice. */
  attempt: SendAttempt | null;
}

export interface MessageContent {
  text: string;
  attachments: readonly ChatAttachment[];
  contextRefs: readonly ComposerContextRef[];
}

export interface SendAttempt {
  messageId: string;
  text: string;
  /** Of its attachments and references. */
  partIds: readonly string[];
  /** The answer is still to come. */
  isOpen: boolean;
}

export const EMPTY_COMPOSER: ComposerContent = {
  text: "",
  attachments: [],
  contextRefs: [],
  returned: [],
  attempt: null,
};

export const isBlank = ({ text, attachments, contextRefs }: MessageContent): boolean =>
  !text.trim() && attachments.length === 0 && contextRefs.length === 0;

const partIdsOf = ({ attachments, contextRefs }: MessageContent): string[] =>
  [...attachments, ...contextRefs].map(({ id }) => id);

/** The same message once more keeps its id. */
export function beginAttempt(content: ComposerContent): SendAttempt {
  const { attempt, text } = content;
  const partIds = partIdsOf(content);
  const isSame = attempt?.text === text && attempt.partIds.join() === partIds.join();
  return { messageId: isSame ? attempt.messageId : crypto.randomUUID(), text, partIds, isOpen: true };
}

/** Takes out what was sent, and leaves what was written since. */
export function withoutSent(content: ComposerContent, attempt: SendAttempt): ComposerContent {
  const isLeft = ({ id }: { id: string }) => !attempt.partIds.includes(id);
  return {
    ...content,
    text: content.text.startsWith(attempt.text)
      ? content.text.slice(attempt.text.length).trimStart()
      : content.text,
    attachments: content.attachments.filter(isLeft),
    contextRefs: content.contextRefs.filter(isLeft),
    attempt: null,
  };
}

/** A message comes back: into an empty composer at once, else beside what stands there. */
export function withReturned(content: ComposerContent, message: MessageContent): ComposerContent {
  if (isBlank(message) || isSame(content, message)) return content;
  return isBlank(content)
    ? { ...content, ...message, attempt: null }
    : { ...content, returned: [...content.returned, message] };
}

/** The latest message that came back changes places with what stands in the composer. */
export function withRestored(content: ComposerContent): ComposerContent {
  const message = content.returned.at(-1);
  if (!message) return content;
  const { text, attachments, contextRefs } = content;
  const others = content.returned.slice(0, -1);
  const before = { text, attachments, contextRefs };
  return { ...message, returned: isBlank(before) ? others : [before, ...others], attempt: null };
}

const isSame = (one: MessageContent, other: MessageContent) =>
  one.text === other.text && partIdsOf(one).join() === partIdsOf(other).join();

/** Two drafts become one; what was written first stands first. */
export function joined(one: ComposerContent, other: ComposerContent): ComposerContent {
  return {
    text: [one.text, other.text].filter((text) => text.trim()).join("\n\n"),
    attachments: [...one.attachments, ...other.attachments],
    contextRefs: [...one.contextRefs, ...other.contextRefs],
    returned: [...one.returned, ...other.returned],
    attempt: one.attempt ?? other.attempt,
  };
}
