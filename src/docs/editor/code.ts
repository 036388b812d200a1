/*
 * Gives blocks of code their Tab keys and their colours. The keys work on the lines that
 * selectedLines finds and pass on everywhere else. The colours are decorations in a plugin's
 * state, so the document itself stays unchanged. They need a highlighter that is loaded once and
 * shared by all editors here; when it arrives, a transaction marked with the plugin's key has the
 * whole document coloured. After that, edits recolour only the top blocks that changed, and the
 * other decorations are mapped along.
 */
import { type Editor, Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Plugin, PluginKey } from "@tiptap/pm/state";
import { Decoration, DecorationSet, type EditorView } from "@tiptap/pm/view";
import { createLogger } from "#src/services/log.ts";
import { loadHighlighter } from "#src/ui/code.tsx";
import { blocksBetween, changedBlocks } from "./changedBlocks.ts";

const log = createLogger("KivDoc");

/** Tab and colours in blocks of code. */
export const codeBlocks = Extension.create({
  name: "codeBlocks",
  // before the keys of lists and tables
  priority: 200,
  addKeyboardShortcuts() {
    return {
      Tab: () => indentCodeBlockLines(this.editor),
      "Shift-Tab": () => outdentLines(this.editor),
    };
  },
  addProseMirrorPlugins: () => [colors],
});

/** Tab in a block of code. False where the key means something else. */
export function indentCodeBlockLines(editor: Editor): boolean {
  const { state, view } = editor;
  const { empty, from } = state.selection;
  const lines = selectedLines(editor);
  if (!lines) return false;
  const { tr } = state;
  // A caret gets its tab where it stands, a selection gets one at the start of each line. Going
  // from the last line up keeps the positions of the lines above valid.
  if (empty) tr.insertText("\t", from);
  else for (const line of lines.toReversed()) tr.insertText("\t", line.position);
  view.dispatch(tr.scrollIntoView());
  return true;
}

function outdentLines(editor: Editor): boolean {
  const lines = selectedLines(editor);
  if (!lines) return false;
  const { tr } = editor.state;
  for (const { position, text } of lines.toReversed()) {
    // Takes one tab or up to four spaces: a line with six spaces keeps two. A line without indent
    // gives an empty string and is left alone.
    const [indent = ""] = /^(\t| {1,4})/.exec(text) ?? [];
    if (indent) tr.delete(position, position + indent.length);
  }
  editor.view.dispatch(tr);
  // True even if no line had an indent, so that the key does nothing else within code.
  return true;
}

/** The lines of one block of code that the selection touches; nothing elsewhere. */
function selectedLines({ state }: Editor): { position: number; text: string }[] | null {
  const { $from, $to } = state.selection;
  if ($from.parent.type.name !== "codeBlock" || !$from.sameParent($to)) return null;
  const start = $from.start();
  const text = $from.parent.textContent;
  // Start of the line in which the selection begins. On the first line no break is found, and -1 +
  // 1 gives 0.
  const first = text.slice(0, $from.parentOffset).lastIndexOf("\n") + 1;
  const lines: { position: number; text: string }[] = [];
  let offset = 0;
  for (const line of text.split("\n")) {
    // The first line counts even for a caret at its start; a later one only if the selection
    // reaches past its start. In "ab\ncd", a selection from 1 to 3 takes only "ab", one from 1 to
    // 4 takes both.
    if (offset === first || (offset > first && offset < $to.parentOffset))
      lines.push({ position: start + offset, text: line });
    offset += line.length + 1;
  }
  return lines;
}

type Highlighter = Awaited<ReturnType<typeof loadHighlighter>>;

/** The grammars come after the first editor; until then code has one colour. */
let highlight: Highlighter | undefined;
/**
 * Names the plugin's state, and also marks the transaction that says the highlighter has come.
 */
const key = new PluginKey<DecorationSet>("kivdocCodeColors");
/** The longest code that gets colours: more would hold up whoever writes in it. */
const LONGEST_COLOURED = 50_000;

/** The colours of code. Only blocks that have changed are coloured anew. */
const colors = new Plugin<DecorationSet>({
  key,
  state: {
    init: (_, { doc }) => DecorationSet.create(doc, colorsBetween(doc, 0, doc.childCount)),
    apply(tr, shown, { doc: before }) {
      const { doc } = tr;
      // This transaction changes no text, so it has to be seen before the check for changes below.
      if (tr.getMeta(key)) return DecorationSet.create(doc, colorsBetween(doc, 0, doc.childCount));
      if (!tr.docChanged) return shown;
      const { from, toAfter } = changedBlocks(before, doc);
      const changed = [...blocksBetween(doc, from, toAfter)];
      const mapped = shown.map(tr.mapping, doc);
      const [first, last] = [changed[0], changed.at(-1)];
      // Blocks were only taken away, and mapping has already dropped their colours.
      if (!first || !last) return mapped;
      // Old colours in the changed blocks go before new ones are added, or both would lie on the
      // same words.
      const stale = mapped.find(first.position, last.position + last.block.nodeSize);
      const fresh = colorsBetween(doc, from, toAfter);
      return stale.length + fresh.length > 0 ? mapped.remove(stale).add(doc, fresh) : mapped;
    },
  },
  props: { decorations: (state) => key.getState(state) },
  view(view) {
    if (!highlight) void loadFor(view);
    return {};
  },
});

async function loadFor(view: EditorView): Promise<void> {
  try {
    highlight = await loadHighlighter();
    // The editor may have been closed while the highlighter was loading.
    if (!view.isDestroyed) view.dispatch(view.state.tr.setMeta(key, true));
  } catch (error) {
    log.warn("code stays without colours:", error);
  }
}

function colorsBetween(doc: Node, from: number, to: number): Decoration[] {
  if (!highlight) return [];
  const found: Decoration[] = [];
  for (const { block, position } of blocksBetween(doc, from, to)) {
    if (block.type.name === "codeBlock") found.push(...colorsOf(block, position));
    else
      block.descendants((node, offset) => {
        // Offsets count from the start of the block's content, one past its own position. In a
        // list at 30, code at offset 1 stands at 30 + 1 + 1 = 32.
        if (node.type.name === "codeBlock") found.push(...colorsOf(node, position + 1 + offset));
        return !node.isTextblock;
      });
  }
  return found;
}

function colorsOf({ textContent, attrs }: Node, position: number): Decoration[] {
  if (!attrs.language || textContent.length > LONGEST_COLOURED) return [];
  const found: Decoration[] = [];
  // The text starts one place after the block itself, so code at 32 has its first letter at 33.
  let at = position + 1;
  for (const line of highlight?.(textContent, String(attrs.language).toLowerCase()) ?? []) {
    for (const { text, className } of line) {
      if (className) found.push(Decoration.inline(at, at + text.length, { class: className }));
      at += text.length;
    }
    // Steps over the line break, so that the next line's colours do not slip to the left.
    at += 1;
  }
  return found;
}
