import { closeBrackets, closeBracketsKeymap } from "@codemirror/autocomplete";
import { defaultKeymap, indentWithTab } from "@codemirror/commands";
import {
  bracketMatching,
  codeFolding,
  foldGutter,
  foldKeymap,
  indentOnInput,
  indentUnit,
} from "@codemirror/language";
import {
  gotoLine,
  highlightSelectionMatches,
  openSearchPanel,
  search,
  searchKeymap,
} from "@codemirror/search";
import { Compartment, EditorState, type Extension, Prec, type Text } from "@codemirror/state";
import {
  crosshairCursor,
  drawSelection,
  dropCursor,
  EditorView,
  highlightSpecialChars,
  keymap,
  lineNumbers,
  rectangularSelection,
} from "@codemirror/view";
import { startTransition, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { resolveCodeLanguage } from "#src/files/codeLanguage.ts";
import type { TextRequest } from "#src/files/textEditor.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { mayTakeFocus } from "#src/ui/focus.ts";
import { fileDocument } from "../documents/openFiles.ts";
import { compareWith } from "./comparison.ts";
import { FindBar } from "./findBar.tsx";
import { FindMatchHighlighter, findMatches, scrollToMatch } from "./findMatches.ts";
import { findSelected } from "./findQuery.ts";
import { isProse, loadLanguage } from "./languages.ts";
import { lineChanges, setBaseline } from "./lineChanges.ts";
import { overview } from "./overview.ts";
import { getSelectionSnapshot, SelectionChatToolbar, type SelectionSnapshot } from "./selection.tsx";
import { phrases } from "./phrases.ts";
import { sharedText } from "./sharedText.ts";
import { codeColors, editorTheme } from "./theme.ts";

export interface TextViewProps {
  /** The path of a document that is open. */
  path: string;
  name: string;
  /** The name under which the view remembers where somebody was. */
  place: string;
  /** The line that comes into sight, marked; counted from 1. */
  line?: number | undefined;
  /** What a search has found here, or other lines that somebody wants to see. */
  request?: TextRequest | undefined;
  /** The text at the last commit: what is new since has a line beside it. */
  baseline?: Text | undefined;
  /** Shows what is different in another version of the text. */
  compared?: Text | undefined;
  /** Lets the person choose between the two texts, piece by piece, and is called when they have. */
  onChosen?: (() => void) | undefined;
  isReadOnly?: boolean;
  onAddToChat?: ((selection: SelectionSnapshot) => void) | undefined;
}

/** The text of a file, to write in. Others may show the same one. */
export function TextView(props: TextViewProps) {
  const {
    path,
    name,
    place,
    line,
    request,
    baseline,
    compared,
    onChosen,
    isReadOnly = false,
    onAddToChat,
  } = props;
  const box = useRef<HTMLDivElement>(null);
  const [view, setView] = useState<EditorView | null>(null);
  const [isFinding, setFinding] = useState(false);
  const [timesAsked, setTimesAsked] = useState(0);
  const [latest, setLatest] = useState<EditorState>();
  const [selection, setSelection] = useState<SelectionSnapshot>();
  const hasShownLine = useRef(false);

  const addToChat = useEffectEvent((target: EditorView) => {
    const selected = getSelectionSnapshot(target);
    if (!selected || !onAddToChat) return false;
    onAddToChat(selected);
    return true;
  });
  const begin = useEffectEvent((parent: HTMLElement, shown: string) => {
    const { state } = fileDocument(shown)!;
    const reactive = EditorView.updateListener.of((update) => {
      // letters that follow each other without a pause come before what stands around the text
      if (update.docChanged || update.selectionSet) startTransition(() => setLatest(update.state));
    });
    const panel = () => ({
      dom: document.createElement("div"),
      // one below, unseen as it is, would count as covering the text
      top: true,
      mount: () => setFinding(true),
      destroy: () => setFinding(false),
    });
    const find = (target: EditorView) => {
      findSelected(target);
      setTimesAsked((times) => times + 1);
      return true;
    };
    const keys = keymap.of([
      { key: "Mod-l", run: (target) => addToChat(target) },
      { key: "Mod-f", run: find },
    ]);
    const created = new EditorView({
      parent,
      state: EditorState.create({
        doc: state.doc,
        selection: state.selection,
        extensions: [
          Prec.high(keys),
          search({ createPanel: panel, scrollToMatch }),
          reactive,
          extensionsFor(props, state.doc),
        ],
      }),
    });
    returnToPlace(place, created);
    created.scrollDOM.addEventListener("scrollend", () => keepPlace(place, created));
    return created;
  });

  useLayoutEffect(() => {
    const created = begin(box.current!, path);
    setView(created);
    return () => {
      created.destroy();
      setView(null);
      setFinding(false);
      setSelection(undefined);
    };
  }, [path]);

  // before the first drawing, where the language has loaded
  useLayoutEffect(() => {
    if (!view || !language.get(view.state)) return undefined;
    let isOver = false;
    void loadLanguage(name).then((support) => {
      if (support && !isOver) view.dispatch({ effects: language.reconfigure(support) });
    });
    return () => {
      isOver = true;
    };
  }, [view, name]);
  useEffect(() => {
    if (!view || line === undefined || hasShownLine.current) return;
    // whoever comes back from another tab stays where they were
    hasShownLine.current = true;
    new FindMatchHighlighter(view).revealLine(line);
  }, [view, line]);
  const followed = useRef<string>(undefined);
  useEffect(() => {
    if (!view || !request || followed.current === request.key) return;
    followed.current = request.key;
    const highlighter = new FindMatchHighlighter(view);
    if (request.find) highlighter.apply(request.find);
    else if (request.line) highlighter.revealLine(request.line, request.endLine);
    if (request.takesFocus && mayTakeFocus()) view.focus();
  }, [view, request]);
  useEffect(() => view?.dispatch({ effects: setBaseline.of(baseline ?? null) }), [view, baseline]);
  const hasChoices = onChosen !== undefined;
  const tellChosen = useEffectEvent(() => onChosen?.());
  useEffect(() => {
    const shown = compared ? compareWith(compared, hasChoices ? () => tellChosen() : undefined) : [];
    view?.dispatch({ effects: comparison.reconfigure(shown) });
  }, [view, compared, hasChoices]);
  useEffect(
    () => view?.dispatch({ effects: access.reconfigure(isReadOnly ? withReadOnlyOptions() : []) }),
    [view, isReadOnly],
  );
  useSelection(view, latest, setSelection);

  return (
    <>
      {view && isFinding && <FindBar view={view} state={latest ?? view.state} asked={timesAsked} />}
      <div ref={box} className="relative min-h-0 flex-1 overflow-hidden" />
      {onAddToChat && (
        <SelectionChatToolbar
          selection={selection}
          onAddToChat={onAddToChat}
          within={view?.contentDOM.parentElement ?? undefined}
        />
      )}
    </>
  );
}

const comparison = new Compartment();
const language = new Compartment();
const access = new Compartment();

/** Settings for a text that is only read: keys still scroll it, and its text can be selected. */
export const withReadOnlyOptions = (): Extension => [
  EditorState.readOnly.of(true),
  EditorView.editable.of(false),
  EditorView.contentAttributes.of({ tabindex: "0" }),
];

/** Colours and folds of more than this would hold up every letter. */
const PLAIN_FROM = 2_000_000;
const LONGEST_LINE = 10_000;

function extensionsFor({ path, name }: TextViewProps, doc: Text): Extension {
  const languageName = resolveCodeLanguage(name);
  const isPlain = doc.length > PLAIN_FROM || hasLongLine(doc);
  return [
    sharedText(path),
    editorTheme,
    phrases(),
    comparison.of([]),
    access.of([]),
    EditorState.allowMultipleSelections.of(true),
    EditorView.contentAttributes.of({ "aria-label": name }),
    indentUnit.of(indentationOf(doc)),
    EditorState.tabSize.of(4),
    highlightSpecialChars(),
    // files from other programs open beside it; the editor would write what is in them into this one
    EditorView.domEventHandlers({ drop: ({ dataTransfer }) => dataTransfer?.types.includes("Files") }),
    drawSelection(),
    dropCursor(),
    rectangularSelection(),
    crosshairCursor(),
    lineNumbers(),
    isProse(languageName) ? EditorView.lineWrapping : [],
    findMatches,
    overview,
    keymap.of([...closeBracketsKeymap, ...findKeys, ...defaultKeymap, indentWithTab]),
    isPlain
      ? EditorView.editorAttributes.of({ class: "is-plain" })
      : [
          lineChanges,
          codeFolding(),
          foldGutter({ markerDOM: drawFold }),
          keymap.of(foldKeymap),
          codeColors(languageName),
          language.of([]),
          isProse(languageName) ? [] : [bracketMatching(), closeBrackets(), indentOnInput()],
          highlightSelectionMatches({ minSelectionLength: 2, wholeWords: true }),
        ],
  ];
}

/** The keys for searching, without those that ask for a line or a word in a way of their own. */
const findKeys = searchKeymap.filter(({ run }) => run !== gotoLine && run !== openSearchPanel);

function hasLongLine(doc: Text): boolean {
  for (const line of doc.iterLines()) if (line.length > LONGEST_LINE) return true;
  return false;
}

function drawFold(isOpen: boolean): HTMLElement {
  const sign = document.createElement("span");
  sign.textContent = isOpen ? "⌄" : "›";
  if (!isOpen) sign.className = "is-folded";
  return sign;
}

/** The indentation of one level in this file. */
export function indentationOf(doc: Text): string {
  let least = Infinity;
  for (const line of doc.iterLines(1, Math.min(doc.lines, 500) + 1)) {
    if (line.startsWith("\t")) return "\t";
    const width = /^ +(?=[^\s*])/.exec(line)?.[0].length ?? 0;
    if (width > 1) least = Math.min(least, width);
  }
  return " ".repeat(least <= 8 ? least : 2);
}

interface Place {
  line: number;
  offset: number;
}

/**
 * Keeps the place by the line at the upper edge: how high the lines above it are is known only once they were drawn.
 */
function keepPlace(place: string, view: EditorView): void {
  const top = view.scrollDOM.scrollTop - view.documentPadding.top;
  const block = view.lineBlockAtHeight(Math.max(0, top));
  const found: Place = {
    line: view.state.doc.lineAt(block.from).number,
    offset: Math.round(top - block.top),
  };
  keepInWindow(`${place}/editor`, found);
}

function returnToPlace(place: string, view: EditorView): void {
  const { line = 0, offset = 0 } = (readFromWindow(`${place}/editor`) ?? {}) as Partial<Place>;
  const { doc } = view.state;
  if (line < 1 || line > doc.lines) return;
  const { from } = doc.line(line);
  // asked where something is, the view measures at once: first how high lines are, then what is in sight
  view.coordsAtPos(0);
  view.scrollDOM.scrollTop = view.lineBlockAt(from).top + view.documentPadding.top + offset;
  view.requestMeasure();
  view.coordsAtPos(from);
}

/** Known once the person holds still with it, and while it is in sight. */
function useSelection(
  view: EditorView | null,
  latest: EditorState | undefined,
  tell: (selection?: SelectionSnapshot) => void,
) {
  const show = useEffectEvent(tell);
  useEffect(() => {
    show(undefined);
    if (!view || !latest || latest.selection.main.empty) return undefined;
    let timer: ReturnType<typeof setTimeout>;
    const wait = () => {
      clearTimeout(timer);
      timer = setTimeout(() => view.hasFocus && show(getSelectionSnapshot(view)), SELECTED_MS);
    };
    const hide = () => {
      clearTimeout(timer);
      show(undefined);
    };
    const scroll = () => {
      hide();
      wait();
    };
    wait();
    view.scrollDOM.addEventListener("scroll", scroll);
    view.contentDOM.addEventListener("blur", hide);
    return () => {
      hide();
      view.scrollDOM.removeEventListener("scroll", scroll);
      view.contentDOM.removeEventListener("blur", hide);
    };
  }, [view, latest]);
}

const SELECTED_MS = 200;
