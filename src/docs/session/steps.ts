import { type Command, Extension } from "@tiptap/core";
import { closeHistory, history, redo, undo } from "@tiptap/pm/history";
import type { Node } from "@tiptap/pm/model";
import { liftListItem } from "@tiptap/pm/schema-list";
import { EditorState, Plugin, TextSelection, type Transaction } from "@tiptap/pm/state";
import { ReplaceAroundStep, type Step, StepResult } from "@tiptap/pm/transform";
import { narrow } from "./narrowRemote.ts";
import { leavingOthers, markOwn } from "./ownSteps.ts";

/**
 * Takes back what this person has done, and does it again, wherever the words stand by then: a line that others have
 * written anew is still the same one, with what they have changed in it.
 */
export const steps = Extension.create({
  name: "steps",
  addCommands: () => ({ undo: () => go(undo), redo: () => go(redo) }),
  addKeyboardShortcuts() {
    const { commands } = this.editor;
    return {
      "Mod-z": () => commands.undo(),
      "Mod-y": () => commands.redo(),
      "Shift-Mod-z": () => commands.redo(),
    };
  },
  addProseMirrorPlugins: () => [
    history({ depth: 1000 }),
    new Plugin({
      filterTransaction(transaction) {
        // a heading that was made by "# " turns into these signs first
        if (transaction.getMeta("inputRule")) closeHistory(transaction);
        markOwn(transaction);
        return true;
      },
    }),
  ],
});

const go =
  (way: typeof undo): Command =>
  ({ editor, tr, dispatch }) => {
    if (!dispatch) return way(editor.state);
    tr.setMeta("preventDispatch", true);
    let before: EditorState;
    let isStuck = false;
    // nothing may be left of a step, as when somebody has deleted its words
    do {
      before = editor.state;
      const state = fitting(before, () => (isStuck = true));
      if (!way(state, editor.view.dispatch)) return false;
    } while (!isStuck && editor.state !== before && editor.state.doc.eq(before.doc));
    return true;
  };

/** The same state, whose steps fit what others have made of the text, as far as they can. */
function fitting(state: EditorState, onStuck: () => void): EditorState {
  const tr = () => {
    const transaction = state.tr;
    const { maybeStep } = transaction;
    const take = (step: Step): StepResult => {
      try {
        return Reflect.apply(maybeStep, transaction, [step]) as StepResult;
      } catch (error) {
        // its place may be gone with what another part of the step could no longer bring back
        return StepResult.fail(String(error));
      }
    };
    transaction.maybeStep = (wanted) => {
      const step = leavingOthers(wanted, transaction.doc);
      if (!step) {
        onStuck();
        return StepResult.fail("only others' words are left");
      }
      const result = take(step);
      if (!result.failed) return result;
      const other = fit(step, transaction.doc);
      if (!other) onStuck();
      return other ? take(other) : result;
    };
    return transaction;
  };
  return Object.create(state, { tr: { get: tr } }) as EditorState;
}

/** Of a line or list that others have divided or joined with another one, all of it gets the kind that the step gives. */
function fit(step: Step, doc: Node): Step | undefined {
  if (!(step instanceof ReplaceAroundStep)) return undefined;
  const { slice, gapFrom, gapTo } = step;
  const [start, end] = [doc.resolve(gapFrom), doc.resolve(gapTo)];
  const state = EditorState.create({ doc, selection: TextSelection.between(start, end) });
  let change: Transaction | undefined;
  const line = slice.content.firstChild;
  if (line?.isTextblock)
    change = state.tr.setBlockType(gapFrom, gapTo, line.type, ({ attrs: { blockId } }) => ({
      ...line.attrs,
      blockId,
    }));
  // the step only takes away what is around lines
  else if (slice.size === 0 && start.parent.type.name.endsWith("Item"))
    liftListItem(start.parent.type)(state, (lifted) => (change = lifted));
  const fitting = change && narrow(change, state).steps[0];
  // places that the step would have brought back
  const recover = () => (start.depth > 0 ? start.before() : gapFrom);
  if (fitting) Object.assign(fitting.getMap(), { recover });
  return fitting;
}
