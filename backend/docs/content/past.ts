/*
 * Reads, previews and restores a document's text for its history. The kept form is the JSON of the
 * whole node tree; previews turn it into Markdown, and restoring parses it and goes through
 * writeBlocks like other edits.
 */
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import type { Backend } from "../../core/backend.ts";
import type { ResourceKind } from "../../core/resourceDesk.ts";
import { assetsOf } from "../catalog/records.ts";
import { readContent } from "./settle.ts";
import { writeBlocks } from "./writeBlocks.ts";

/** How the history keeps documents: by their text, whatever else they are called or look like. */
export const documentPast = (backend: Backend): NonNullable<ResourceKind["past"]> => ({
  read(id) {
    const { json } = readContent(backend, id);
    // A text without blocks gives null rather than the JSON of an empty document.
    return json.content?.length ? JSON.stringify(json) : null;
  },
  preview(id, content, before) {
    const markdown = toRead(content);
    return {
      type: "doc",
      markdown,
      ...(before !== undefined && { previous_markdown: toRead(before) }),
      assets: assetsOf(backend, id),
    };
  },
  async restore(who, id, content, isPart) {
    const then = JSON.parse(content) as DocumentNode;
    // A part is added behind the blocks that stand there now; a whole version replaces them.
    const addTo = (now: DocumentNode) => ({
      ...now,
      content: [...(now.content ?? []), ...(then.content ?? [])],
    });
    await writeBlocks(backend, id, isPart ? addTo : then, { who, origin: "version" });
  },
});

const toRead = (content: string) =>
  documentToMarkdown(withTitles(JSON.parse(content) as DocumentNode), { whole: true });

/** A document in which tables, whiteboards and pages show by their titles. */
function withTitles(node: DocumentNode): DocumentNode {
  const { type, attrs, content } = node;
  const sign = SIGNS[type];
  // Tested before the content, so nothing inside such a block is shown. A title of only spaces
  // falls back to the sign: an htmlBlock then reads as a bold "▤".
  if (sign) {
    const text = String(attrs?.title ?? "").trim() || sign;
    return { type: "paragraph", content: [{ type: "text", text, marks: [{ type: "bold" }] }] };
  }
  return content ? { ...node, content: content.map(withTitles) } : node;
}

/** The words for blocks without a title. */
const SIGNS: Record<string, string> = { kivdataBlock: "▦", kivwhiteboard: "▧", htmlBlock: "▤" };
