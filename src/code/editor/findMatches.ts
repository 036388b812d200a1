import { SearchCursor } from "@codemirror/search";
import {
  type EditorState,
  type Range,
  type SelectionRange,
  StateEffect,
  StateField,
  type Text,
} from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView } from "@codemirror/view";
import type { FindRequest, Occurrence } from "#src/files/textEditor.ts";

export interface FoundRange {
  from: number;
  to: number;
  /** Where the match begins, both numbers from 1. */
  line: number;
  column: number;
}

const MOST_MATCHES = 5_000;
const SEPARATORS = new Set(" \t@~!#$%^&*()-=+[{]}\\|;:'\",.<>/?\n");

interface ToShow {
  matches: readonly FoundRange[];
  current: number;
  lines?: { first: number; last: number };
}

const setFound = StateEffect.define<ToShow>();
const currentMatch = Decoration.mark({ class: "norvane-editor-find-match-current" });
const soughtLine = Decoration.line({ class: "cm-soughtLine" });

interface Found {
  matches: readonly FoundRange[];
  shown: DecorationSet;
}

/** Where in the text the sought place is marked. */
export const findMatches = StateField.define<Found>({
  create: () => ({ matches: [], shown: Decoration.none }),
  update(before, transaction) {
    const { effects, docChanged, changes, newDoc } = transaction;
    const told = effects.findLast((effect) => effect.is(setFound))?.value;
    if (!told) {
      // somebody has seen it and goes on
      const isOver = ["select", "input", "delete"].some((event) => transaction.isUserEvent(event));
      const shown = isOver ? Decoration.none : before.shown;
      if (docChanged) return { matches: [], shown: shown.map(changes) };
      return shown === before.shown ? before : { ...before, shown };
    }
    const ranges: Range<Decoration>[] = [];
    const { first, last } = told.lines ?? { first: 1, last: 0 };
    for (let line = first; line <= Math.min(last, newDoc.lines); line++)
      ranges.push(soughtLine.range(newDoc.line(line).from));
    const match = told.matches[told.current];
    if (match && match.to > match.from) ranges.push(currentMatch.range(match.from, match.to));
    return { matches: told.matches, shown: Decoration.set(ranges, true) };
  },
  provide: (field) => EditorView.decorations.from(field, ({ shown }) => shown),
});

export const foundIn = (state: EditorState): readonly FoundRange[] =>
  state.field(findMatches, false)?.matches ?? [];

/** Marks matches beside the scrollbar alone. */
export const showMatches = (view: EditorView, matches: readonly FoundRange[]) =>
  view.dispatch({ effects: setFound.of({ matches, current: -1 }) });

/** Shows in one editor what a search has found, and brings the sought place into sight. */
export class FindMatchHighlighter {
  private readonly view: EditorView;
  private matches: readonly FoundRange[] = [];
  private lastRequestKey: string | undefined;

  constructor(view: EditorView) {
    this.view = view;
  }

  /** Marks what is found; false when there is no text to search in yet. */
  apply(request: FindRequest): boolean {
    const query = request.query.trim();
    if (!query) {
      this.clear();
      return true;
    }
    if (request.key === this.lastRequestKey && this.matches.length > 0) return true;
    const { doc } = this.view.state;
    if (doc.length === 0) return false;
    this.lastRequestKey = request.key;
    const { preferOccurrence } = request;
    this.matches = request.isRegex ? knownMatch(doc, preferOccurrence) : findAll(doc, query, request);
    const currentIndex = this.matches.length > 0 ? pickNearestOccurrence(this.matches, preferOccurrence) : -1;
    if (currentIndex >= 0) this.reveal(currentIndex);
    else if (preferOccurrence?.line) this.revealLine(preferOccurrence.line);
    else this.show({ matches: [], current: -1 });
    return true;
  }

  /** Brings a line into the middle, marked as those after it up to the last one, with the caret at its beginning. */
  revealLine(line: number, last = line): void {
    const { number: first, from } = lineOf(this.view.state.doc, line);
    this.show({ matches: [], current: -1, lines: { first, last: Math.max(first, last) } }, from);
  }

  clear(): void {
    this.matches = [];
    this.lastRequestKey = undefined;
    this.show({ matches: [], current: -1 });
  }

  private reveal(current: number): void {
    this.show({ matches: this.matches, current }, this.matches[current]!.from);
  }

  private show(found: ToShow, place?: number): void {
    this.view.dispatch({
      effects: [
        setFound.of(found),
        ...(place === undefined ? [] : [EditorView.scrollIntoView(place, { y: "center" })]),
      ],
      ...(place !== undefined && { selection: { anchor: place } }),
    });
  }
}

/** The one on the preferred line that begins next to the preferred column; else the first of all. */
export function pickNearestOccurrence(
  matches: readonly Pick<FoundRange, "line" | "column">[],
  { line = 0, column = 0 }: Occurrence = {},
): number {
  const onLine = matches.flatMap((match, index) => (match.line === line ? [index] : []));
  if (column < 1) return onLine[0] ?? 0;
  const distance = (index: number) => Math.abs(matches[index]!.column - column);
  return onLine.reduce((best, index) => (distance(index) < distance(best) ? index : best), onLine[0] ?? 0);
}

/** The search has run the expression already. Run here, an evil one would hold up the window. */
function knownMatch(doc: Text, { line = 0, column = 1, text = "" }: Occurrence = {}): FoundRange[] {
  if (line < 1 || line > doc.lines || !text) return [];
  const from = doc.line(line).from + column - 1;
  const to = from + text.length;
  return doc.sliceString(from, to) === text ? [{ from, to, line, column }] : [];
}

function findAll(doc: Text, query: string, request: FindRequest): FoundRange[] {
  const { caseMode = "smart", wholeWord = false } = request;
  const isSensitive =
    request.caseSensitive ??
    (caseMode === "sensitive" || (caseMode === "smart" && query !== query.toLowerCase()));
  const fold = (text: string) => text.toLowerCase();
  const cursor = new SearchCursor(doc, query, 0, doc.length, isSensitive ? undefined : fold);
  return collectMatches(doc, cursor, ({ from, to }) => !wholeWord || isWholeWord(doc, from, to));
}

/** The matches, as many as anybody steps through. */
export function collectMatches(
  doc: Text,
  cursor: Iterator<{ from: number; to: number }>,
  counts: (match: { from: number; to: number }) => boolean = () => true,
): FoundRange[] {
  const matches: FoundRange[] = [];
  for (let next = cursor.next(); !next.done && matches.length < MOST_MATCHES; next = cursor.next()) {
    if (!counts(next.value)) continue;
    const { from, to } = next.value;
    const line = doc.lineAt(from);
    matches.push({ from, to, line: line.number, column: from - line.from + 1 });
  }
  return matches;
}

const isWholeWord = (doc: Text, from: number, to: number) =>
  [doc.sliceString(from - 1, from), doc.sliceString(to, to + 1)].every(
    (next) => !next || SEPARATORS.has(next),
  );

const lineOf = (doc: Text, line: number) => doc.line(Math.min(Math.max(line, 1), doc.lines));

/** Brings a match into sight, with some of what stands around it. */
export const scrollToMatch = (match: SelectionRange) => EditorView.scrollIntoView(match, { yMargin: 80 });
