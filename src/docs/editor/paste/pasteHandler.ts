import type { Editor } from "@tiptap/core";
import { DOMParser, Slice } from "@tiptap/pm/model";
import type { EditorView } from "@tiptap/pm/view";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import { normalizeMarkdownMath } from "#protocol/docs/math.ts";
import { normalizeForEditor } from "#protocol/docs/normalize.ts";
import { judgePasted } from "#protocol/docs/paste.ts";
import { createLogger } from "#src/services/log.ts";
import { isCopiedMarkdown } from "#src/ui/copy.tsx";

const log = createLogger("KivDoc");

interface PasteOptions {
  getEditorInstance: () => Editor | null;
  /** Takes pictures into the document; they take the place of what is selected. */
  addImages?: ((files: readonly File[], position: number) => void) | undefined;
}

/**
 * Makes a handler for what is pasted, which answers true when it has taken that. Everything else the editor reads by
 * itself.
 */
export function createPasteHandler({ getEditorInstance, addImages }: PasteOptions) {
  return (view: EditorView, event: ClipboardEvent): boolean => {
    const data = event.clipboardData;
    if (!data || view.state.selection.$from.parent.type.spec.code) return false;
    const text = data.getData("text/plain");
    const html = data.getData("text/html");
    const body = html ? parseHtml(html) : null;

    const pictures = Array.from(data.files).filter(({ type }) => type.startsWith("image/"));
    // office programs add a picture of the words that somebody has copied
    const hasWords = text.trim() !== "" || Boolean(body?.textContent?.trim());
    if (pictures.length > 0 && !hasWords && addImages) {
      event.preventDefault();
      addImages(pictures, view.state.selection.from);
      return true;
    }

    const kind =
      body && isCopiedMarkdown(body)
        ? "markdown"
        : judgePasted({ text, editorData: data.getData("vscode-editor-data"), body });
    if (kind === "markdown" && pasteMarkdownText(text, view, event, getEditorInstance)) return true;
    return kind === "lines" && body !== null && pasteLines(body, view, event);
  };
}

function pasteMarkdownText(
  text: string,
  view: EditorView,
  event: Pick<Event, "preventDefault">,
  getEditorInstance: () => Editor | null,
): boolean {
  const editor = getEditorInstance();
  if (!text || !editor) return false;
  try {
    const slice = markdownSlice(text, view);
    if (slice.content.childCount === 0) return false;
    event.preventDefault();
    replaceSelection(view, slice);
    return true;
  } catch (error) {
    log.error("markdown paste failed:", error);
    return false;
  }
}

/** Pasted Markdown as content of a document. One line of it goes into the sentence around the caret. */
export function markdownSlice(text: string, { state }: Pick<EditorView, "state">): Slice {
  const json = normalizeForEditor(markdownToDocument(normalizeMarkdownMath(text)));
  const doc = state.schema.nodeFromJSON(json);
  doc.check();
  return Slice.maxOpen(doc.content);
}

/** Text of which only the form looks like code: each line becomes a paragraph. */
function pasteLines(body: HTMLElement, view: EditorView, event: Event): boolean {
  for (const block of body.querySelectorAll("pre")) {
    const lines = (block.textContent ?? "").replace(/\r?\n$/, "").split(/\r?\n/);
    block.replaceWith(
      ...lines.map((line) => {
        const paragraph = body.ownerDocument.createElement("p");
        paragraph.textContent = line.trim() ? line : "";
        return paragraph;
      }),
    );
  }
  const slice = DOMParser.fromSchema(view.state.schema).parseSlice(body);
  if (slice.content.size === 0) return false;
  event.preventDefault();
  replaceSelection(view, slice);
  return true;
}

function replaceSelection(view: EditorView, slice: Slice): void {
  view.dispatch(view.state.tr.replaceSelection(slice).setMeta("paste", true).scrollIntoView());
}

const parseHtml = (html: string) => new window.DOMParser().parseFromString(html, "text/html").body;
