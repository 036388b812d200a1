import { keptDrafts, listKeptDrafts } from "#src/services/keptDrafts.ts";
import { openWindowNumbers, windowNumber } from "#src/services/windowNumber.ts";
import { isDraftScopeKey } from "#src/shell/conversationScopes.ts";
import {
  type ComposerContent,
  EMPTY_COMPOSER,
  isBlank,
  type MessageContent,
  messageIn,
  withAttemptReturned,
} from "./content.ts";
import { storedState } from "../presets.ts";

/** Composers on this computer, by the scope of their conversation or new task. */
const drafts = keptDrafts<Partial<ComposerContent>>("composer");

/** Two windows write in one conversation, but each begins a new task of its own. The first one's has no number. */
const idOf = (scopeKey: string) =>
  isDraftScopeKey(scopeKey) && windowNumber() > 1 ? `${scopeKey}~${windowNumber()}` : scopeKey;

const read = new WeakMap<Partial<ComposerContent>, ComposerContent>();

export const keepComposer = (scopeKey: string, content: ComposerContent): void =>
  drafts.keep(idOf(scopeKey), keptPartOf(content));

/**
 * A composer's draft: the same object as long as it is the same. What was under way when the window ended has come
 * back.
 */
export function readComposerDraft(scopeKey: string): ComposerContent {
  return readKept(idOf(scopeKey));
}

function readKept(id: string): ComposerContent {
  const draft = drafts.read(id);
  if (!draft) return EMPTY_COMPOSER;
  if (!read.has(draft)) read.set(draft, withAttemptReturned(whole(draft)));
  return read.get(draft)!;
}

/** Tells what this person writes in another window. */
export const watchComposers = (onChange: (scopeKey: string, content: ComposerContent) => void) =>
  drafts.watch((id, draft) => {
    const [scopeKey = ""] = id.split("~");
    if (id === idOf(scopeKey)) onChange(scopeKey, whole(draft));
  });

/** Takes out the new tasks that were begun in windows which are closed by now. */
export async function takeLeftComposers(): Promise<{ scopeKey: string; content: ComposerContent }[]> {
  const open = await openWindowNumbers();
  return listKeptDrafts().flatMap(({ kind, id }) => {
    const [scopeKey = "", number] = id.split("~");
    if (kind !== "composer" || !number || open.has(Number(number))) return [];
    const content = readKept(id);
    drafts.keep(id, null);
    return { scopeKey, content };
  });
}

const whole = (draft: Partial<ComposerContent> | null): ComposerContent =>
  draft ? { ...EMPTY_COMPOSER, ...draft } : EMPTY_COMPOSER;

/** What is kept of a composer; nothing where nobody has left anything in it. */
function keptPartOf(content: ComposerContent): ComposerContent | null {
  const { attempt, returned, replyTo, rewrites, expert } = content;
  const kept = {
    ...keptMessage(content),
    rewrites,
    expert,
    returned: returned.map((message) => ({ ...keptMessage(message), sentAs: message.sentAs })),
    attempt: attempt && { ...attempt, message: keptMessage(attempt.message) },
  };
  return isBlank(kept) && returned.length === 0 && !attempt?.isOut && !replyTo && !expert ? null : kept;
}

/** What is kept of a message: files that are still on their way stay with their window. */
function keptMessage(content: MessageContent): MessageContent {
  const { attachments, preset, ...others } = messageIn(content);
  return {
    ...others,
    attachments: attachments.flatMap(({ file: _file, ...stored }) => (stored.fileId ? [stored] : [])),
    preset: preset && { ...preset, state: storedState(preset.state) },
  };
}
