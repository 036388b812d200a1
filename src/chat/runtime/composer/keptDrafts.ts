import { accounts } from "#src/services/accountsPort.ts";
import { createLogger } from "#src/services/log.ts";
import { noteFullStorage } from "#src/services/persist.ts";
import {
  type ComposerContent,
  EMPTY_COMPOSER,
  isBlank,
  type MessageContent,
  withAttemptReturned,
} from "./content.ts";

/**
 * Drafts on this computer, each under a key of its own: windows that write in different conversations don't get in
 * each other's way. Every key belongs to one account: its words wait there while somebody else uses this computer, or
 * while the person can't reach the space that they were written for.
 */

const PREFIX = "norvane:drafts:composer:";

const log = createLogger("ComposerDrafts");
const lastRead = new Map<string, { record: string; content: ComposerContent }>();

/** Stays known while the account is being left, when its drafts are still to be removed. */
let owner = "";

function keyOf(scopeKey: string): string {
  owner = accounts().userId() ?? owner;
  return `${PREFIX}${owner}:${scopeKey}`;
}

export function keepDraft(scopeKey: string, content: ComposerContent): void {
  const kept = keptPartOf(content);
  try {
    if (kept) localStorage.setItem(keyOf(scopeKey), JSON.stringify(kept));
    else localStorage.removeItem(keyOf(scopeKey));
  } catch (error) {
    log.error("a draft lives only as long as this window:", error);
    noteFullStorage();
  }
}

/** The same object as long as the draft is the same. What was under way when the window ended has come back. */
export function readDraft(scopeKey: string): ComposerContent {
  const key = keyOf(scopeKey);
  const record = localStorage.getItem(key);
  if (!record) return EMPTY_COMPOSER;
  const known = lastRead.get(key);
  if (known?.record === record) return known.content;
  const content = withAttemptReturned(parse(record));
  lastRead.set(key, { record, content });
  return content;
}

/** Tells what this person writes in another window. */
export function watchDrafts(onChange: (scopeKey: string, content: ComposerContent) => void): void {
  window.addEventListener("storage", ({ key, newValue }) => {
    const own = keyOf("");
    if (key?.startsWith(own)) onChange(key.slice(own.length), parse(newValue));
  });
}

/** Of the person whose account ends here. */
export function dropDrafts(): void {
  const own = keyOf("");
  for (const key of Object.keys(localStorage)) if (key.startsWith(own)) localStorage.removeItem(key);
}

function parse(record: string | null): ComposerContent {
  if (!record) return EMPTY_COMPOSER;
  try {
    return { ...EMPTY_COMPOSER, ...(JSON.parse(record) as Partial<ComposerContent>) };
  } catch (error) {
    log.error("a draft can't be read:", error);
    return EMPTY_COMPOSER;
  }
}

/** Nothing for a composer in which nobody has left anything. */
function keptPartOf(content: ComposerContent): ComposerContent | null {
  const { attempt, returned, rewrites } = content;
  const kept = {
    ...keptMessage(content),
    rewrites,
    returned: returned.map(keptMessage),
    attempt: attempt && { ...attempt, message: keptMessage(attempt.message) },
  };
  return isBlank(kept) && returned.length === 0 && !attempt?.isOut ? null : kept;
}

/** Files that are still on their way stay with their window. */
const keptMessage = ({ text, attachments, contextRefs }: MessageContent): MessageContent => ({
  text,
  attachments: attachments.flatMap(({ file: _file, ...stored }) => (stored.fileId ? [stored] : [])),
  contextRefs,
});
