import { isRecord } from "#src/bridge/values.ts";
import { keptDrafts } from "#src/services/keptDrafts.ts";
import {
  type ComposerContent,
  EMPTY_COMPOSER,
  isBlank,
  type MessageContent,
  messageIn,
  withAttemptReturned,
} from "./content.ts";
import type { PresetState } from "../presets.ts";

/** Composers on this computer, by the scope of their conversation or new task. */
const drafts = keptDrafts<Partial<ComposerContent>>("composer");

const read = new WeakMap<Partial<ComposerContent>, ComposerContent>();

export const keepComposer = (scopeKey: string, content: ComposerContent): void =>
  drafts.keep(scopeKey, keptPartOf(content));

/** The same object as long as the draft is the same. What was under way when the window ended has come back. */
export function readComposerDraft(scopeKey: string): ComposerContent {
  const draft = drafts.read(scopeKey);
  if (!draft) return EMPTY_COMPOSER;
  if (!read.has(draft)) read.set(draft, withAttemptReturned(whole(draft)));
  return read.get(draft)!;
}

/** Tells what this person writes in another window. */
export const watchComposers = (onChange: (scopeKey: string, content: ComposerContent) => void) =>
  drafts.watch((scopeKey, draft) => onChange(scopeKey, whole(draft)));

const whole = (draft: Partial<ComposerContent> | null): ComposerContent =>
  draft ? { ...EMPTY_COMPOSER, ...draft } : EMPTY_COMPOSER;

/** Nothing for a composer in which nobody has left anything. */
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

/** Files that are still on their way stay with their window. */
function keptMessage(content: MessageContent): MessageContent {
  const { attachments, preset, ...others } = messageIn(content);
  return {
    ...others,
    attachments: attachments.flatMap(({ file: _file, ...stored }) => (stored.fileId ? [stored] : [])),
    preset: preset && { ...preset, state: withoutUploads(preset.state) },
  };
}

const withoutUploads = (state: PresetState): PresetState =>
  Object.fromEntries(
    Object.entries(state).map(([key, value]) => [
      key,
      Array.isArray(value)
        ? value.filter((entry) => !isRecord(entry) || entry["fileId"]).map(withoutFile)
        : value,
    ]),
  );

function withoutFile(entry: unknown): unknown {
  if (!isRecord(entry)) return entry;
  const { file: _file, ...stored } = entry;
  return stored;
}
