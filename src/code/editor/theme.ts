/*
 * Gives every CodeMirror view that takes editorTheme and codeColors its look. All colours but the
 * accent are built by one helper from CSS variables, so the browser resolves them while drawing
 * and a change of light or dark needs no new editor. editorTheme dresses the frame: text, gutters,
 * folds, search marks, the overview strip and compared chunks. codeColors separately picks one of
 * two syntax styles by language name; both come from the same list of rules and differ only in
 * whether plain property and attribute names are coloured.
 */
import { HighlightStyle, syntaxHighlighting } from "@codemirror/language";
import type { Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { tags } from "@lezer/highlight";

/** Code looks the same in every editor, in a conversation and in changes. The colours follow light and dark. */
const EDITOR_FONT_FAMILY = "var(--font-mono)";

/**
 * The variable must hold bare HSL components, as the hsl() is put around them here. --accent-mark
 * is used without this helper, so it has to hold a complete colour.
 */
const color = (name: string) => `hsl(var(--${name}))`;

/**
 * "&" is the editor's outer element. Font size and line height are rounded to whole pixels: at a
 * scale of 1.1, 13.2px becomes 13px and 19.8px becomes 20px. The 14px of a plain text make up for
 * the 2px change column and the 12px fold column, so all three widths change together. Fold signs
 * show while the pointer is over the gutters, but closed ones stay visible through the is-folded
 * class that drawFold sets. Panels are hidden because the find panel made in textView.tsx is an
 * empty element that only tells React to draw its own bar.
 */
export const editorTheme: Extension = EditorView.theme({
  "&": { height: "100%", backgroundColor: "transparent", color: color("foreground") },
  "&.cm-focused": { outline: "none" },
  ".cm-scroller": {
    fontFamily: EDITOR_FONT_FAMILY,
    fontSize: "round(12px * var(--text-scale), 1px)",
    lineHeight: "round(18px * var(--text-scale), 1px)",
  },
  ".cm-content": { padding: "8px 0", caretColor: "var(--accent-mark)" },
  // where the columns of changes and folds are missing
  "&.is-plain .cm-content": { paddingLeft: "14px" },
  ".cm-line": { padding: "0 16px 0 0" },
  ".cm-cursor, .cm-dropCursor": { borderLeft: "2px solid var(--accent-mark)", marginLeft: "-1px" },
  ".cm-selectionBackground, &.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground": {
    background: "color-mix(in srgb, var(--accent-mark) 30%, transparent)",
  },
  "&:not(.cm-focused) .cm-selectionBackground": { background: color("selected") },

  ".cm-gutters": {
    border: "none",
    backgroundColor: color("surface"),
    color: color("faint-foreground"),
    fontVariantNumeric: "tabular-nums",
  },
  ".cm-lineNumbers .cm-gutterElement": { minWidth: "42px", padding: "0 8px 0 12px" },
  ".cm-changes": { width: "2px" },
  ".cm-changes .cm-gutterElement": { position: "relative" },
  ".cm-lineChange-added, .cm-lineChange-modified": { backgroundColor: color("success") },
  ".cm-lineChange-deleted::before": {
    content: '""',
    position: "absolute",
    top: "-2px",
    left: "0",
    borderLeft: `5px solid ${color("danger")}`,
    borderBlock: "3px solid transparent",
  },
  ".cm-foldGutter": { width: "12px" },
  ".cm-foldGutter .cm-gutterElement": { cursor: "pointer", textAlign: "center", opacity: 0 },
  ".cm-gutters:hover .cm-foldGutter .cm-gutterElement, .cm-foldGutter .cm-gutterElement:has(.is-folded)": {
    opacity: 1,
  },
  ".cm-foldPlaceholder": {
    margin: "0 4px",
    padding: "0 4px",
    border: "none",
    borderRadius: "4px",
    backgroundColor: color("selected"),
    color: color("muted-foreground"),
  },

  ".cm-matchingBracket, &.cm-focused .cm-matchingBracket": { backgroundColor: color("selected") },
  ".cm-nonmatchingBracket, &.cm-focused .cm-nonmatchingBracket": {
    color: color("danger"),
    backgroundColor: "transparent",
  },
  ".cm-searchMatch": { backgroundColor: color("selected") },
  ".cm-searchMatch-selected, .norvane-editor-find-match-current": {
    backgroundColor: color("foreground"),
    color: `${color("surface")} !important`,
  },
  ".cm-searchMatch-selected *, .norvane-editor-find-match-current *": { color: "inherit !important" },
  ".cm-soughtLine": { backgroundColor: color("selected") },
  ".cm-panels": { display: "none" },
  ".cm-overview": {
    position: "absolute",
    top: "0",
    bottom: "0",
    right: "12px",
    width: "6px",
    pointerEvents: "none",
  },
  ".cm-overview i": {
    position: "absolute",
    left: "0",
    width: "100%",
    height: "2px",
    backgroundColor: color("success"),
  },
  ".cm-overview .is-deleted": { backgroundColor: color("danger") },
  ".cm-overview .is-match": { backgroundColor: color("muted-foreground") },

  ".cm-changedLine": { backgroundColor: `${color("added")} !important` },
  ".cm-insertedLine, .cm-deletedLine, .cm-deletedLine del": { background: "none", textDecoration: "none" },
  "&.cm-editor .cm-deletedChunk": { padding: "0", backgroundColor: color("removed") },
  // behind the last line's end there was no other line that could have gone
  "&.cm-editor .cm-deletedChunk:has(> .cm-deletedLine:only-child > del > br:only-child):has(+ .cm-changedLine):not(:has(~ :not(.cm-changedLine)))":
    { height: "0", overflow: "hidden" },
  "&.cm-editor .cm-changedText, &.cm-editor .cm-deletedText": { background: "none" },
  ".cm-collapsedLines": {
    padding: "0 0 0 8px",
    background: color("sunken"),
    color: color("muted-foreground"),
    fontFamily: "var(--font-ui)",
  },
  ".cm-collapsedLines::before, .cm-collapsedLines::after": { display: "none" },
  "&.cm-editor .cm-chunkButtons": { insetInlineEnd: "20px", display: "flex", gap: "4px", zIndex: 1 },
  "&.cm-editor .cm-chunkButtons button": {
    height: "18px",
    margin: "0",
    padding: "0 6px",
    border: `1px solid ${color("border-strong")}`,
    borderRadius: "4px",
    backgroundColor: color("raised"),
    color: color("foreground"),
    font: "11px/16px var(--font-ui)",
    cursor: "pointer",
  },
});

/**
 * Names and colours are matched by position alone. An entry moved or added on one side only shifts
 * the colours after it, and since all are strings, the type check won't notice.
 */
const [keyword, string, number, fn, type, comment] = [
  color("code-keyword"),
  color("code-string"),
  color("code-number"),
  color("code-function"),
  color("code-type"),
  color("code-comment"),
];

/**
 * A tag without a rule of its own falls back to its parent tag, so tags.heading also covers the
 * headings of each level. Called functions and methods have their rule here, apart from plain
 * property names, and so keep their colour in scripts too. Strong text only gets a weight and
 * takes its colour from what surrounds it.
 */
const COLORS = [
  {
    tag: [
      tags.keyword,
      tags.operatorKeyword,
      tags.definitionKeyword,
      tags.controlKeyword,
      tags.moduleKeyword,
      tags.modifier,
      tags.self,
      tags.tagName,
    ],
    color: keyword,
  },
  {
    tag: [
      tags.string,
      tags.special(tags.string),
      tags.regexp,
      tags.character,
      tags.link,
      tags.url,
      tags.monospace,
    ],
    color: string,
  },
  { tag: [tags.number, tags.bool, tags.null, tags.atom, tags.escape, tags.unit, tags.color], color: number },
  {
    tag: [
      tags.function(tags.variableName),
      tags.function(tags.propertyName),
      tags.definition(tags.function(tags.variableName)),
      tags.macroName,
      tags.labelName,
      tags.heading,
    ],
    color: fn,
  },
  { tag: [tags.typeName, tags.className, tags.namespace, tags.standard(tags.name)], color: type },
  { tag: [tags.comment, tags.quote, tags.meta, tags.processingInstruction], color: comment },
  { tag: tags.strong, fontWeight: "600" },
  { tag: tags.inserted, color: color("success") },
  { tag: tags.deleted, color: color("danger") },
];

/** Every name before a colon is a property in scripts; coloured, they would drown the rest. */
const NAMES = { tag: [tags.propertyName, tags.attributeName], color: fn };

/**
 * Both styles are made once, when the module loads, and shared by the editors; defining one for
 * each editor would add new CSS classes every time.
 */
const scriptColors = syntaxHighlighting(HighlightStyle.define(COLORS));
/**
 * The same rules plus NAMES, for languages where a name before a colon is worth finding, such as
 * the keys of a JSON file.
 */
const colors = syntaxHighlighting(HighlightStyle.define([...COLORS, NAMES]));

/**
 * Expects a resolved language name, not a file name: "typescript" leaves the key in { size: 1 }
 * plain, while "json" colours it. A name that isn't exactly one of the two gets the fuller style.
 */
export const codeColors = (language: string): Extension =>
  language === "javascript" || language === "typescript" ? scriptColors : colors;
