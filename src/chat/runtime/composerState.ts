import { create } from "zustand";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { type ById, without } from "#src/services/byId.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { beginWork, endWork, whenWorkIsOver } from "#src/services/workOfWindows.ts";
import { conversationScopeKey, draftScopeKey } from "#src/shell/conversationScopes.ts";
import { onSpaceReplaced } from "#src/spaces/useSpaceListStore.ts";
import {
  type ComposerContent,
  EMPTY_COMPOSER,
  joined,
  type MessageContent,
  messageIn,
  type SendAttempt,
  withAttachment,
  withAttempt,
  withAttemptAccepted,
  withAttemptOut,
  withAttemptReturned,
  withOwnWork,
  withoutArrived,
  withRestored,
  withoutRewrite,
  withReturned,
  withRewrite,
  withTaken,
  withWithdrawn,
} from "./composer/content.ts";
import type { ChatAttachment } from "./types.ts";
import { useChatStore } from "./useChatStore.ts";
import { contentOfMessage } from "./composer/fromMessage.ts";
import {
  keepComposer,
  readComposerDraft,
  takeLeftComposers,
  watchComposers,
} from "./composer/keptComposer.ts";

export type { ComposerContent, MessageContent, SendAttempt } from "./composer/content.ts";
export { isBlank, parted, writtenSince } from "./composer/content.ts";
export { contentOfMessage };

/**
 * What people have written and not sent, by the scope of its conversation or new task. It is kept on this computer
 * letter by letter, and leaves it when an agent has the message or the person deletes it, and by nothing else.
 */
interface ComposerState {
  /** Scopes in which somebody has written while this window was open; the others are read from where they are kept. */
  byScope: ById<ComposerContent>;
}

export const useComposerStore = create<ComposerState>()(() => ({ byScope: {} }));

registerResetAction("composer", "reset", () => useComposerStore.setState({ byScope: {} }));
onSpaceReplaced((gone, next) => {
  moveComposer(draftScopeKey(gone), draftScopeKey(next));
  // the open conversation goes with its space, the words that somebody is writing in it don't
  const { currentSessionId } = useChatStore.getState();
  if (currentSessionId) moveComposer(conversationScopeKey(currentSessionId), draftScopeKey(next));
});
// also where nobody has written in this window yet: its composer may be on screen
watchComposers((scopeKey, content) => {
  write(scopeKey, withOwnWork(content, useComposerStore.getState().byScope[scopeKey] ?? EMPTY_COMPOSER));
  const { attempt } = content;
  if (attempt?.isOut) void whenWorkIsOver(attempt.messageId).then(() => returnAbandoned(attempt.messageId));
});

/** What `select` takes of a composer: a screen is drawn anew when that changes, and not with every letter. */
export const useComposerContent = <Part>(
  scopeKey: string,
  select: (content: ComposerContent) => Part,
): Part => useComposerStore(({ byScope }) => select(byScope[scopeKey] ?? readComposerDraft(scopeKey)));

export const composerContent = (scopeKey: string): ComposerContent =>
  useComposerStore.getState().byScope[scopeKey] ?? readComposerDraft(scopeKey);

export function changeComposer(
  scopeKey: string,
  change: Partial<ComposerContent> | ((content: ComposerContent) => ComposerContent),
): void {
  const before = composerContent(scopeKey);
  const content = typeof change === "function" ? change(before) : { ...before, ...change };
  if (content === before) return;
  write(scopeKey, content);
  keepComposer(scopeKey, content);
}

/** Notes that the composer's message is on its way now. Nothing when one already is. */
export function openAttempt(scopeKey: string): SendAttempt | null {
  const content = composerContent(scopeKey);
  if (content.attempt?.isOpen) return null;
  const sending = withAttempt(content);
  beginWork(sending.attempt.messageId);
  changeComposer(scopeKey, sending);
  return sending.attempt;
}

/** The message that a composer has sent stands on the timeline now. */
export const noteListed = (messageId: string): void => changeAttempt(messageId, withAttemptOut);

/** An agent has the message, or the answer is that none has. Its composer may have moved on meanwhile. */
export function closeAttempt(messageId: string, isAccepted: boolean): void {
  changeAttempt(messageId, isAccepted ? withAttemptAccepted : withAttemptReturned);
  endWork(messageId);
}

/** The window that was sending it has ended before it heard what became of it. */
const returnAbandoned = (messageId: string): void =>
  changeAttempt(messageId, (content) =>
    content.attempt?.isOut && !content.attempt.isOpen ? withAttemptReturned(content) : content,
  );

function changeAttempt(messageId: string, change: (content: ComposerContent) => ComposerContent): void {
  for (const [scopeKey, { attempt }] of Object.entries(useComposerStore.getState().byScope))
    if (attempt?.messageId === messageId) changeComposer(scopeKey, change);
}

/** What came back may have reached the agent after all: then it isn't offered again. */
export const settleArrived = (sessionId: string, messageIds: readonly string[]): void =>
  changeComposer(conversationScopeKey(sessionId), (content) => withoutArrived(content, messageIds));

/**
 * The attachments of all composers in which somebody has written in this window, and of the messages that came back
 * there.
 */
export const attachmentsInWork = (): readonly ChatAttachment[] =>
  Object.values(useComposerStore.getState().byScope).flatMap((content) =>
    [content, ...content.returned].flatMap(({ attachments }) => attachments),
  );

/** Changes an attachment, wherever it stands by now. */
export function changeAttachment(id: string, change: Partial<ChatAttachment>): void {
  const { byScope } = useComposerStore.getState();
  for (const scopeKey of Object.keys(byScope))
    changeComposer(scopeKey, (content) => withAttachment(content, id, change));
}

/** A message comes back to be written anew. What stands in the composer stays. */
export const returnToComposer = (scopeKey: string, message: MessageContent): void =>
  changeComposer(scopeKey, (content) => withReturned(content, message));

/** What was written for new tasks in windows that are closed by now. Called once, when the window starts. */
export async function returnLeftWords(): Promise<void> {
  for (const { scopeKey, content } of await takeLeftComposers())
    for (const message of [...content.returned, messageIn(content)]) returnToComposer(scopeKey, message);
}

/** A message that the person takes back to go on with it. */
export const takeIntoComposer = (scopeKey: string, message: MessageContent): void =>
  changeComposer(scopeKey, (content) => withTaken(content, message));

/** Takes out of a composer what a rewind had brought back there, when that is undone. */
export const withdrawFromComposer = (scopeKey: string, message: MessageContent): void =>
  changeComposer(scopeKey, (content) => withWithdrawn(content, message));

/** A sent message, to be written anew and sent in its own place. Nothing is taken back before that. */
export const rewriteInComposer = (scopeKey: string, message: StoredMessage): void =>
  changeComposer(scopeKey, (content) => withRewrite(content, message.id, contentOfMessage(message)));

export const endRewrite = (scopeKey: string, original: StoredMessage | undefined): void =>
  changeComposer(scopeKey, (content) =>
    withoutRewrite(content, original ? contentOfMessage(original) : null),
  );

/** A message that came back, by default the latest, changes places with what stands in the composer. */
export const restoreReturned = (scopeKey: string, message?: MessageContent): void =>
  changeComposer(scopeKey, (content) => withRestored(content, message));

export const discardReturned = (scopeKey: string, message: MessageContent): void =>
  changeComposer(scopeKey, (content) => ({
    ...content,
    returned: content.returned.filter((one) => one !== message),
  }));

/** A new task has become a conversation. */
export function moveComposer(from: string, to: string): void {
  const content = composerContent(from);
  changeComposer(to, (own) => joined(own, content));
  forgetComposer(from);
}

export function forgetComposer(scopeKey: string): void {
  keepComposer(scopeKey, EMPTY_COMPOSER);
  useComposerStore.setState(({ byScope }) => ({ byScope: without(byScope, scopeKey) }));
}

const write = (scopeKey: string, content: ComposerContent) =>
  useComposerStore.setState(({ byScope }) => ({ byScope: { ...byScope, [scopeKey]: content } }));
