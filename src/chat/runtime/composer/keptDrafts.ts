import { accounts } from "#src/services/accountsPort.ts";
import { createLogger } from "#src/services/log.ts";
import { type ComposerContent, EMPTY_COMPOSER } from "./content.ts";

/**
 * Drafts on this computer, each under a key of its own: windows that write in different conversations don't get in
 * each other's way. Every key belongs to one account, so that a session that expires costs nobody their words.
 */

const PREFIX = "norvane:drafts:composer:";

const log = createLogger("ComposerDrafts");
const lastRead = new Map<string, { record: string; content: ComposerContent }>();

const keyOf = (scopeKey: string) => `${PREFIX}${accounts().userId() ?? ""}:${scopeKey}`;

export function keepDraft(scopeKey: string, content: ComposerContent): void {
  const kept = keptPartOf(content);
  try {
    if (kept) localStorage.setItem(keyOf(scopeKey), JSON.stringify(kept));
    else localStorage.removeItem(keyOf(scopeKey));
  } catch (error) {
    log.error("a draft lives only as long as this window:", error);
  }
}

/** The same object as long as the draft is the same. */
export function readDraft(scopeKey: string): ComposerContent {
  const key = keyOf(scopeKey);
  const record = localStorage.getItem(key);
  if (!record) return EMPTY_COMPOSER;
  const known = lastRead.get(key);
  if (known?.record === record) return known.content;
  const content = parse(record);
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

/** Of the person who signs out. */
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

/** Files that are still on their way stay with their window. */
function keptPartOf(content: ComposerContent): Partial<ComposerContent> | null {
  const { text, contextRefs, attempt, returned } = content;
  const attachments = content.attachments.filter(({ fileId }) => fileId).map(withoutFile);
  const isEmpty = !text && [attachments, contextRefs, returned].every(({ length }) => length === 0);
  if (isEmpty) return null;
  return {
    text,
    attachments,
    contextRefs,
    returned: returned.map((message) => ({
      ...message,
      attachments: message.attachments.map(withoutFile),
    })),
    attempt: attempt && { ...attempt, isOpen: false },
  };
}

type Attachment = ComposerContent["attachments"][number];

/** A picture's preview lives in one window only. */
const withoutFile = ({ file: _file, previewUrl: _previewUrl, ...attachment }: Attachment): Attachment =>
  attachment;
