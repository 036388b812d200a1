import { Chunk } from "@codemirror/merge";
import { type EditorState, RangeSet, StateEffect, StateField, Text } from "@codemirror/state";
import { gutter, GutterMarker } from "@codemirror/view";
import { normalizeLineEndings } from "./lineEnds.ts";

/** What became of a line since the last commit. "deleted": lines are missing before it. */
export interface LineChangeMarker {
  /** The line's number, from 1. */
  lineNumber: number;
  kind: "added" | "modified" | "deleted";
}

/**
 * How exactly texts are compared: two that have little in common only roughly, as the window must not stand still for
 * it.
 */
const DIFF_LIMITS = { scanLimit: 500, timeout: 100 };

export function computeLineChangeMarkers(head: string, working: string): LineChangeMarker[] {
  const [before, after] = [head, working].map((text) => Text.of(normalizeLineEndings(text).split("\n")));
  return markersOf(Chunk.build(before!, after!, DIFF_LIMITS), after!);
}

function markersOf(chunks: readonly Chunk[], after: Text): LineChangeMarker[] {
  const lastLine = Math.max(1, after.lines - (after.line(after.lines).length === 0 ? 1 : 0));
  return chunks.flatMap(({ fromA, toA, fromB, toB, endB }): LineChangeMarker[] => {
    const lineNumber = after.lineAt(Math.min(fromB, after.length)).number;
    if (fromB === toB) return [{ lineNumber: Math.min(lineNumber, lastLine), kind: "deleted" }];
    const kind = fromA === toA ? "added" : "modified";
    const count = after.lineAt(Math.min(endB, after.length)).number - lineNumber + 1;
    return Array.from({ length: count }, (_, index) => ({ lineNumber: lineNumber + index, kind }));
  });
}

/** How many lines a text has that another one hasn't, and the other way round. */
export function countChangedLines(before: Text, after: Text): { added: number; removed: number } {
  const linesOf = (text: Text, from: number, to: number, end: number) => {
    if (from === to) return 0;
    const last = text.lineAt(Math.min(end, text.length));
    // behind the last line's end there is no other one
    const isLine = last.length > 0 || last.number < text.lines;
    return last.number - text.lineAt(from).number + (isLine ? 1 : 0);
  };
  const chunks = Chunk.build(before, after, DIFF_LIMITS);
  let [added, removed] = [0, 0];
  for (const { fromA, toA, endA, fromB, toB, endB } of chunks) {
    removed += linesOf(before, fromA, toA, endA);
    added += linesOf(after, fromB, toB, endB);
  }
  // only that end has come or gone, by which git takes the line for another one
  return chunks.length > 0 && added + removed === 0 ? { added: 1, removed: 1 } : { added, removed };
}

/** The text at the last commit; null where nothing is compared. */
export const setBaseline = StateEffect.define<Text | null>();

interface Comparison {
  baseline: Text | null;
  chunks: readonly Chunk[];
  markers: readonly LineChangeMarker[];
}

const NOTHING: Comparison = { baseline: null, chunks: [], markers: [] };

const comparisonField = StateField.define<Comparison>({
  create: () => NOTHING,
  update(before, { effects, docChanged, changes, newDoc }) {
    const told = effects.findLast((effect) => effect.is(setBaseline));
    const baseline = told ? told.value : before.baseline;
    if (!baseline) return NOTHING;
    if (!told && !docChanged) return before;
    const chunks = told
      ? Chunk.build(baseline, newDoc, DIFF_LIMITS)
      : Chunk.updateB(before.chunks, baseline, newDoc, changes, DIFF_LIMITS);
    return { baseline, chunks, markers: markersOf(chunks, newDoc) };
  },
});

export const lineChangesOf = (state: EditorState): readonly LineChangeMarker[] =>
  state.field(comparisonField, false)?.markers ?? [];

class ChangeMark extends GutterMarker {
  override readonly elementClass: string;
  constructor(kind: LineChangeMarker["kind"]) {
    super();
    this.elementClass = `cm-lineChange-${kind}`;
  }
}

const MARKS = {
  added: new ChangeMark("added"),
  modified: new ChangeMark("modified"),
  deleted: new ChangeMark("deleted"),
};

/** A thin line beside what is new since the last commit. */
export const lineChanges = [
  comparisonField,
  gutter({
    class: "cm-changes",
    renderEmptyElements: true,
    markers: ({ state }) =>
      RangeSet.of(
        lineChangesOf(state).map(({ lineNumber, kind }) =>
          MARKS[kind].range(state.doc.line(lineNumber).from),
        ),
      ),
  }),
];
