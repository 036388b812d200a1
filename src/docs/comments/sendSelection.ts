import type { EditorState } from "@tiptap/pm/state";
import type { DocumentRecord } from "#protocol/api/document.ts";
import { shorten } from "#protocol/shorten.ts";
import { injectContextIntoChat } from "#src/opening/injectContext.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { stableHash } from "#src/ui/colors.ts";
import { rangeOf } from "./buildAnchor.ts";
import { blocksWithin, idOf, plainWords } from "./textRange.ts";

type Document = Pick<DocumentRecord, "id" | "title" | "space_id">;

const PREVIEW = 200;
/** What a chip has room for. */
const NAME = 40;

/** The selected words as a message refers to them; nothing when there are only blanks. */
export function buildDocSelectionReference(
  { id, title, space_id }: Document,
  { doc, selection }: EditorState,
) {
  const range = rangeOf(selection);
  const text = doc.textBetween(range.from, range.to, "\n");
  if (!text.trim()) return null;
  const preview = shorten(text, PREVIEW, "...");
  const ids = blocksWithin(doc, range).flatMap(({ block }) => idOf(block) ?? []);
  return {
    type: "doc_selection" as const,
    tabType: "kivdoc",
    resourceId: id,
    label: `${title || "KivDoc"} · ${shorten(plainWords(text), NAME, "...")}`,
    ...(space_id && { spaceId: space_id }),
    preview,
    meta: { ...(ids.length > 0 && { block_ids: ids }), full_text: text },
  };
}

/** Into the composer beside the document, or of the task that the person was at. */
export function sendSelectionToChat(
  { id, title }: Document,
  reference: NonNullable<ReturnType<typeof buildDocSelectionReference>>,
  { tabScopeKey }: TabContext,
): void {
  // another selection stands beside this one
  const hash = stableHash(reference.meta.full_text).toString(36);
  const tab = { type: "kivdoc", id, title };
  injectContextIntoChat({ ...reference, id: `doc_selection:${id}:${hash}` }, { tab, tabScopeKey });
}
