import { type Editor, EditorContent, useEditor } from "@tiptap/react";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import { type DocumentNode, EMPTY_DOCUMENT } from "#protocol/docs/nodes.ts";
import { normalizeForEditor } from "#protocol/docs/normalize.ts";
import { documentExtensions } from "./editor/extensions.ts";

export interface DocRendererProps {
  contentJson?: DocumentNode | Record<string, never> | null;
  /** Where there is no JSON. */
  contentMarkdown?: string | null;
  editable?: boolean;
  /** Whoever lets people write here keeps what they write: a hidden pane makes the editor anew. */
  onUpdate?(editor: Editor): void;
  className?: string;
}

/** A document's text outside its own pane, which nobody else edits. */
export function DocRenderer({
  contentJson,
  contentMarkdown,
  editable = false,
  onUpdate,
  className = "relative w-full",
}: DocRendererProps) {
  const editor = useEditor(
    {
      extensions: documentExtensions(),
      content: contentOf(contentJson, contentMarkdown),
      editable,
      onUpdate: ({ editor }) => onUpdate?.(editor),
    },
    [contentJson, contentMarkdown, editable],
  );
  return <EditorContent editor={editor} className={className} />;
}

function contentOf(
  json: DocRendererProps["contentJson"],
  markdown: DocRendererProps["contentMarkdown"],
): DocumentNode {
  if (json && Object.keys(json).length > 0) return normalizeForEditor(json);
  return markdown?.trim() ? normalizeForEditor(markdownToDocument(markdown)) : EMPTY_DOCUMENT;
}
