/*
 * Defines the formula nodes of the editor, the commands that turn text into a formula and back,
 * and the view that draws one. A view first shows the raw LaTeX and replaces it once the shared,
 * lazily loaded typesetter is there. The `data-type` that a view writes on its element is also how
 * a double click finds the formula again. Commands and clicks both go from a position to a node
 * through `formulaNear` or `isFormula`, so a position that no longer fits gives nothing.
 */
import { type Editor, Extension, getRenderedAttributes, type NodeViewRenderer } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { type EditorState, NodeSelection, TextSelection, type Transaction } from "@tiptap/pm/state";
import type { KatexOptions } from "katex";
import { createLogger } from "#src/services/log.ts";
import { ownNode } from "../ownNode.ts";

const log = createLogger("KivDoc");

/**
 * The nodes, their views and the selector for clicks are all made from this list.
 * `mathematicsBlock` is drawn large by its name, the others only if their `display` is true.
 */
const FORMULAS = ["mathematics", "mathematicsBlock", "math"] as const;
type FormulaName = (typeof FORMULAS)[number];

/**
 * Null and undefined give false, so the result of `nodeAt` can be passed in unchecked.
 */
export const isFormula = (node: Node | null | undefined): node is Node =>
  FORMULAS.some((name) => name === node?.type.name);

interface FormulaOptions {
  /** Whether a formula may be made at this place. */
  shouldRender: (state: EditorState, position: number) => boolean;
  katexOptions: KatexOptions;
  HTMLAttributes: Record<string, unknown>;
}

declare module "@tiptap/core" {
  interface Commands<ReturnType> {
    mathematics: {
      /** Puts a formula in place of what is selected. */
      setLatex: (options: { latex: string }) => ReturnType;
      /** Makes text of the formula at the selection. */
      unsetLatex: () => ReturnType;
    };
  }
}

/** Formulas among words and by themselves, and the commands that make text of them and back. */
export const MathematicsWithMarkdown = Extension.create<FormulaOptions>({
  name: "mathematicsWithMarkdown",
  addOptions: () => ({
    // By default no formula can be made inside code, where LaTeX should stay plain text.
    shouldRender: ({ doc }, position) => !doc.resolve(position).parent.type.spec.code,
    katexOptions: {},
    HTMLAttributes: {},
  }),
  addExtensions() {
    return FORMULAS.map((name) =>
      ownNode(name).extend({
        addNodeView: () => createMathNodeView(name, name === "mathematicsBlock", this.options),
      }),
    );
  },
  addCommands() {
    const { shouldRender } = this.options;
    return {
      setLatex:
        ({ latex }) =>
        ({ state, tr, dispatch }) => {
          if (!latex || !shouldRender(state, tr.selection.anchor)) return false;
          // Without `dispatch` the command is only being asked whether it could run, so it must
          // change nothing.
          if (!dispatch) return true;
          const { from, to } = tr.selection;
          const formula = state.schema.nodes.mathematics!.create({ latex, display: false });
          tr.replaceRangeWith(from, to, formula);
          // An inline formula takes up one position, so this selects just the new one.
          tr.setSelection(TextSelection.create(tr.doc, from, from + 1));
          return true;
        },
      unsetLatex:
        () =>
        ({ tr, dispatch }) => {
          const formula = formulaNear(tr.doc, tr.selection.from);
          if (formula && dispatch) makeText(tr, formula);
          return formula !== null;
        },
    };
  },
});

export interface PlacedFormula {
  node: Node;
  position: number;
}

/** The formula that begins here, else the one just before. */
function formulaNear(doc: Node, position: number): PlacedFormula | null {
  const node = doc.nodeAt(position);
  if (isFormula(node)) return { node, position };
  const { nodeAfter, nodeBefore } = doc.resolve(position);
  if (isFormula(nodeAfter)) return { node: nodeAfter, position };
  // `position` is the end of the node before, so its size is taken off to get its beginning.
  if (isFormula(nodeBefore)) return { node: nodeBefore, position: position - nodeBefore.nodeSize };
  return null;
}

function makeText(tr: Transaction, { node, position }: PlacedFormula): void {
  const { schema } = node.type;
  const latex = String(node.attrs.latex);
  const end = position + node.nodeSize;
  const text = latex ? schema.text(latex) : null;
  // A block becomes a paragraph that keeps its `blockId`. An inline formula becomes text with the
  // same marks, or is deleted if it is empty, because ProseMirror allows no empty text nodes.
  if (node.isBlock) {
    const { blockId } = node.attrs;
    tr.replaceWith(position, end, schema.nodes.paragraph!.create({ blockId }, text));
    // The text begins one position inside the paragraph: for "x^2" in a block at 10, positions 11
    // to 14 are selected.
    tr.setSelection(TextSelection.create(tr.doc, position + 1, position + 1 + latex.length));
  } else if (text) {
    tr.replaceWith(position, end, text.mark(node.marks));
    tr.setSelection(TextSelection.create(tr.doc, position, position + latex.length));
  } else tr.delete(position, end);
}

let typesetter: Promise<typeof import("./typeset.ts")> | undefined;

export function loadTypesetter() {
  // Formulas and previews share one promise, so the module is loaded once. A failure is thrown on
  // to whoever is waiting.
  typesetter ??= import("./typeset.ts").catch((error) => {
    // the next formula tries again
    typesetter = undefined;
    throw error;
  });
  return typesetter;
}

function createMathNodeView(
  name: FormulaName,
  isDisplay: boolean,
  { katexOptions, HTMLAttributes: own }: FormulaOptions,
): NodeViewRenderer {
  return ({ node: first, editor, getPos, HTMLAttributes }) => {
    const dom = document.createElement(isDisplay ? "div" : "span");
    dom.contentEditable = "false";
    // Holds the newest node, since `update` reuses this view and `draw` reads from here.
    let node = first;
    const label = (attributes: Record<string, unknown>) => {
      // `data-type` comes last so that no other attribute can replace it; `findMathNodeAtEvent`
      // depends on it.
      for (const [key, value] of Object.entries({ ...own, ...attributes, "data-type": name }))
        if (value != null) dom.setAttribute(key, String(value));
    };
    const draw = async () => {
      const latex = String(node.attrs.latex);
      const shown = isDisplay || node.attrs.display === true;
      try {
        const { typeset } = await loadTypesetter();
        // The formula may have changed during loading; then the later call of `draw` does the
        // drawing.
        if (latex === node.attrs.latex) dom.innerHTML = typeset(latex, shown, katexOptions);
      } catch (error) {
        log.warn("a formula shows as it was written:", error);
      }
    };
    label(HTMLAttributes);
    // Readable at once, and it stays if the typesetter can't be loaded.
    dom.textContent = String(node.attrs.latex);
    void draw();
    dom.addEventListener("click", () => {
      const position = getPos();
      if (editor.isEditable && position !== undefined) selectFormula(editor, position);
    });
    return {
      dom,
      // The typeset markup is written into the element from outside ProseMirror, which would
      // otherwise try to read it as an edit.
      ignoreMutation: () => true,
      update(next) {
        // False makes ProseMirror build a new view for the other type.
        if (next.type !== node.type) return false;
        const isSame = next.attrs.latex === node.attrs.latex;
        node = next;
        label(
          getRenderedAttributes(
            next,
            editor.extensionManager.attributes.filter(({ type }) => type === name),
          ),
        );
        if (!isSame) void draw();
        return true;
      },
    };
  };
}

function selectFormula({ state, view }: Editor, position: number): void {
  const node = state.doc.nodeAt(position);
  if (!isFormula(node)) return;
  // A text selection needs inline content at its ends, so a block is selected as a node.
  const selection = node.isBlock
    ? NodeSelection.create(state.doc, position)
    : TextSelection.create(state.doc, position, position + node.nodeSize);
  view.dispatch(state.tr.setSelection(selection));
}

/** The formula under the pointer. */
export function findMathNodeAtEvent(
  { view }: Editor,
  { target }: Pick<Event, "target">,
): { position: number; latex: string } | null {
  const element = target instanceof Element ? target.closest(FORMULA_ELEMENTS) : null;
  if (!element) return null;
  try {
    // The position found for the element may be at the formula or right after it; `formulaNear`
    // handles both.
    const found = formulaNear(view.state.doc, view.posAtDOM(element, 0));
    return found && { position: found.position, latex: String(found.node.attrs.latex) };
  } catch {
    // it has just gone
    return null;
  }
}

const FORMULA_ELEMENTS = FORMULAS.map((name) => `[data-type="${name}"]`).join(", ");
