import type { ExpertSelection } from "../experts.ts";
import { type ComposerPresetEntry, withComingFiles } from "../presets.ts";
import type { ChatAttachment, ComposerContextRef, ReplyTarget } from "../types.ts";

export interface MessageContent {
  text: string;
  attachments: readonly ChatAttachment[];
  contextRefs: readonly ComposerContextRef[];
  /** The message that this one answers. */
  replyTo?: ReplyTarget | undefined;
  /** A form that the person has filled in above the words. */
  preset?: ComposerPresetEntry | undefined;
  /** The expert who takes over with this message, where that changes. */
  expert?: ExpertSelection | undefined;
}

/** What stands in a composer. */
export interface ComposerContent extends MessageContent {
  /** The id of the message in whose place this one goes: the conversation goes back to there first. */
  rewrites: string | null;
  /** Messages that came back while something else stood here, the latest last. */
  returned: readonly ReturnedMessage[];
  /** The message that was sent last, until it is known to have arrived. */
  attempt: SendAttempt | null;
}

export interface ReturnedMessage extends MessageContent {
  /** The id under which it was sent: it may have arrived after all. */
  sentAs?: string | undefined;
}

export interface SendAttempt {
  /** The message's id: the same one sent again keeps it, so that no agent gets it twice. */
  messageId: string;
  message: MessageContent;
  /** Whether the answer is still to come. */
  isOpen: boolean;
  /** Whether the message stands on the timeline already, and no more in the composer. */
  isOut: boolean;
}

const EMPTY_MESSAGE: MessageContent = {
  text: "",
  attachments: [],
  contextRefs: [],
  replyTo: undefined,
  preset: undefined,
  expert: undefined,
};

export const EMPTY_COMPOSER: ComposerContent = {
  ...EMPTY_MESSAGE,
  rewrites: null,
  returned: [],
  attempt: null,
};

export const isBlank = ({ text, attachments, contextRefs, preset }: MessageContent): boolean =>
  !text.trim() && attachments.length === 0 && contextRefs.length === 0 && !preset;

const isEmpty = (message: MessageContent): boolean => isBlank(message) && !message.expert;

export function withAttempt(before: ComposerContent): ComposerContent & { attempt: SendAttempt } {
  // a window that ended may have left one here
  const content = before.attempt?.isOut ? withAttemptReturned(before) : before;
  const { attempt } = content;
  const message = messageIn(content);
  const messageId = attempt && isSame(attempt.message, message) ? attempt.messageId : crypto.randomUUID();
  return { ...content, attempt: { messageId, message, isOpen: true, isOut: false } };
}

/** The person sees the message on the timeline. What they have written since stays. */
export function withAttemptOut(content: ComposerContent): ComposerContent {
  const { attempt } = content;
  if (!attempt || attempt.isOut) return content;
  return { ...withoutMessage(content, attempt.message), attempt: { ...attempt, isOut: true } };
}

/** The content once the agent has the message. */
export const withAttemptAccepted = (content: ComposerContent): ComposerContent => ({
  ...withAttemptOut(content),
  attempt: null,
  // the conversation says it now
  expert: undefined,
});

/**
 * Puts a message back into its composer that did not go, or of which nobody knows: it is recognised should it have
 * arrived after all.
 */
export function withAttemptReturned(content: ComposerContent): ComposerContent {
  const { attempt } = content;
  if (!attempt) return content;
  const closed = { ...attempt, isOpen: false, isOut: false };
  const message = { ...attempt.message, sentAs: attempt.messageId };
  return { ...(attempt.isOut ? withReturned(content, message) : content), attempt: closed };
}

/** A message comes back: into an empty composer at once, else beside what stands there. */
export function withReturned(content: ComposerContent, message: ReturnedMessage): ComposerContent {
  if (isBlank(message) || isSame(content, message)) return content;
  return isBlank(content)
    ? { ...content, ...whole(message), expert: message.expert ?? content.expert }
    : { ...content, returned: [...content.returned, message] };
}

/** What came back may have reached the agent: then it isn't offered again. */
export function withoutArrived(content: ComposerContent, messageIds: readonly string[]): ComposerContent {
  const { attempt } = content;
  const hasArrived = attempt && !attempt.isOpen && messageIds.includes(attempt.messageId);
  const settled = hasArrived ? withAttemptAccepted(content) : content;
  const returned = settled.returned.filter(({ sentAs }) => !sentAs || !messageIds.includes(sentAs));
  return returned.length < settled.returned.length ? { ...settled, returned } : settled;
}

/** Takes a message to go on with; what stood in the composer waits beside it. */
export function withTaken(content: ComposerContent, message: MessageContent): ComposerContent {
  const next = withReturned(content, message);
  return next.returned.length > content.returned.length ? withRestored(next) : next;
}

/**
 * Takes a returned message out of its composer when it isn't wanted back after all. What somebody has changed of it, or
 * written since, stays.
 */
export const withWithdrawn = (content: ComposerContent, message: MessageContent): ComposerContent => ({
  ...content,
  ...(isSame(content, message) && EMPTY_MESSAGE),
  returned: content.returned.filter((one) => !isSame(one, message)),
});

/** A message is there to be written anew and sent in its own place. What stood here waits beside it. */
export function withRewrite(
  content: ComposerContent,
  messageId: string,
  message: MessageContent,
): ComposerContent {
  const before = messageIn(content);
  const returned =
    isEmpty(before) || isSame(before, message) ? content.returned : [...content.returned, before];
  return { ...content, ...whole(message), rewrites: messageId, returned };
}

/** The old message stays as it was sent. What was written in its place stays, too, and what stood here comes again. */
export function withoutRewrite(content: ComposerContent, original: MessageContent | null): ComposerContent {
  const plain = { ...content, rewrites: null };
  const isUnchanged = original !== null && isSame(content, original);
  return withRestored(isUnchanged ? { ...plain, ...EMPTY_MESSAGE } : plain);
}

/** A message that came back, the latest unless another one is named, changes places with what stands in the composer. */
export function withRestored(content: ComposerContent, message = content.returned.at(-1)): ComposerContent {
  if (!message) return content;
  const others = content.returned.filter((one) => one !== message);
  const before = messageIn(content);
  return {
    ...content,
    ...whole(message),
    rewrites: null,
    returned: isEmpty(before) ? others : [before, ...others],
  };
}

/** A file has got further on its way: in the composer, or in a message that came back there. */
export function withAttachment(
  content: ComposerContent,
  id: string,
  change: Partial<ChatAttachment>,
): ComposerContent {
  const isIn = ({ attachments }: MessageContent) => attachments.some((one) => one.id === id);
  const changed = <Message extends MessageContent>(message: Message): Message =>
    isIn(message)
      ? {
          ...message,
          attachments: message.attachments.map((one) => (one.id === id ? { ...one, ...change } : one)),
        }
      : message;
  return content.returned.some(isIn)
    ? { ...content, returned: content.returned.map(changed) }
    : changed(content);
}

/** Where the form stands by now: above the words, or in a message that waits beside them. */
export function withPresetChanged(
  content: ComposerContent,
  instanceId: string,
  change: (preset: ComposerPresetEntry) => ComposerPresetEntry,
): ComposerContent {
  const isIn = ({ preset }: MessageContent) => preset?.instanceId === instanceId;
  const changed = <Message extends MessageContent>(message: Message): Message =>
    isIn(message) ? { ...message, preset: change(message.preset!) } : message;
  if (isIn(content)) return changed(content);
  return content.returned.some(isIn) ? { ...content, returned: content.returned.map(changed) } : content;
}

/** What another window has written in a composer, with what only this one knows of: files and messages on their way. */
export function withOwnWork(content: ComposerContent, own: ComposerContent): ComposerContent {
  const coming = own.attachments.filter(({ fileId }) => !fileId);
  const attempt = content.attempt && { ...content.attempt, isOpen: false };
  const { preset } = content;
  const isSameForm = preset && preset.instanceId === own.preset?.instanceId;
  return {
    ...content,
    preset: isSameForm ? { ...preset, state: withComingFiles(preset.state, own.preset!.state) } : preset,
    attachments: [...content.attachments, ...coming],
    attempt: own.attempt?.isOpen ? own.attempt : attempt,
  };
}

/** Makes one draft of two; what was written first stands first. */
export function joined(one: ComposerContent, other: ComposerContent): ComposerContent {
  // there is room for one
  const second = one.preset && other.preset && { ...EMPTY_MESSAGE, preset: other.preset };
  return {
    text: [one.text, other.text].filter((text) => text.trim()).join("\n\n"),
    attachments: [...one.attachments, ...other.attachments],
    contextRefs: [...one.contextRefs, ...other.contextRefs],
    replyTo: one.replyTo ?? other.replyTo,
    preset: one.preset ?? other.preset,
    expert: one.expert ?? other.expert,
    rewrites: one.rewrites ?? other.rewrites,
    returned: [...one.returned, ...other.returned, ...(second ? [second] : [])],
    attempt: one.attempt ?? other.attempt,
  };
}

const textBehind = (message: MessageContent, text: string): string =>
  text.startsWith(message.text) ? text.slice(message.text.length).trimStart() : text;

/** The part of a composer's text that doesn't belong to the message that it is sending; nothing while it sends none. */
export function writtenSince(attempt: SendAttempt | null, text: string): string {
  if (!attempt?.isOpen) return "";
  return attempt.isOut ? text : textBehind(attempt.message, text);
}

/** What a composer is sending, and what the person has put there since for another task. */
export function parted(
  content: ComposerContent,
  sentExpert: ExpertSelection | undefined,
): { sent: ComposerContent; next: ComposerContent } {
  const { attempt, expert } = content;
  if (!attempt?.isOpen) return { sent: content, next: EMPTY_COMPOSER };
  const next = attempt.isOut ? content : withoutMessage(content, attempt.message);
  return {
    sent: { ...content, ...(attempt.isOut ? EMPTY_MESSAGE : attempt.message), expert: sentExpert },
    next: { ...EMPTY_COMPOSER, ...messageIn(next), expert: expert === sentExpert ? undefined : expert },
  };
}

function withoutMessage(content: ComposerContent, message: MessageContent): ComposerContent {
  const partIds = partIdsOf(message);
  const isLeft = ({ id }: { id: string }) => !partIds.includes(id);
  return {
    ...content,
    text: textBehind(message, content.text),
    attachments: content.attachments.filter(isLeft),
    contextRefs: content.contextRefs.filter(isLeft),
    replyTo: content.replyTo?.messageId === message.replyTo?.messageId ? undefined : content.replyTo,
    preset: content.preset?.instanceId === message.preset?.instanceId ? undefined : content.preset,
    returned: content.returned.filter((one) => !isSame(one, message)),
  };
}

/** A returned message as a whole: what it lacks must not stay from the one before it. */
const whole = ({ sentAs: _past, ...message }: ReturnedMessage): MessageContent => ({
  ...EMPTY_MESSAGE,
  ...message,
});

const isSame = (one: MessageContent, other: MessageContent) =>
  one.text === other.text &&
  partIdsOf(one).join() === partIdsOf(other).join() &&
  one.replyTo?.messageId === other.replyTo?.messageId &&
  filledIn(one) === filledIn(other);

const filledIn = ({ preset }: MessageContent) => preset && JSON.stringify([preset.instanceId, preset.state]);

/** The message in a composer, without what else that holds. */
export const messageIn = ({
  text,
  attachments,
  contextRefs,
  replyTo,
  preset,
  expert,
}: MessageContent): MessageContent => ({
  text,
  attachments,
  contextRefs,
  replyTo,
  preset,
  expert,
});

const partIdsOf = ({ attachments, contextRefs }: MessageContent): string[] =>
  [...attachments, ...contextRefs].map(({ id }) => id);
