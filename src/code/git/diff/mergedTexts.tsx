/*
 * Shows two texts in a read-only CodeMirror comparison, in two columns or in one. The width of the
 * box is measured first; then the language is loaded and the view is built. A change of layout,
 * text or name destroys the view and builds another.
 */
import { MergeView, unifiedMergeView } from "@codemirror/merge";
import { EditorState, type Extension } from "@codemirror/state";
import { EditorView, lineNumbers } from "@codemirror/view";
import { useEffect, useRef, useState } from "react";
import { resolveCodeLanguage } from "#src/files/codeLanguage.ts";
import { loadLanguage } from "../../editor/languages.ts";
import { phrases } from "../../editor/phrases.ts";
import { withReadOnlyOptions } from "../../editor/textView.tsx";
import { codeColors, editorTheme } from "../../editor/theme.ts";

export interface MergedTextsProps {
  left: string;
  right: string;
  /** The name of the file. */
  name: string;
}

/** How wide a pane must be for two columns; with less room, both sides stand in one. */
const SIDE_BY_SIDE_FROM_PX = 900;
/**
 * Unchanged lines fold away from 4 on, with 3 left visible next to a change. The limits on the
 * comparison trade exactness for time in large texts.
 */
const COMPARISON = {
  collapseUnchanged: { margin: 3, minSize: 4 },
  diffConfig: { scanLimit: 500, timeout: 200 },
  gutter: false,
};

/** Both states of a text: beside each other where there is room, else in one. */
export default function MergedTexts({ left, right, name }: MergedTextsProps) {
  const box = useRef<HTMLDivElement>(null);
  // Undefined until the first measurement, so that no view is built for a layout that may be
  // wrong. Later widths matter when they cross the limit: 899 gives one column, 900 two.
  const [isWide, setWide] = useState<boolean>();
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const { width } = entry!.contentRect;
      // out of sight it has none
      if (width > 0) setWide(width >= SIDE_BY_SIDE_FROM_PX);
    });
    observer.observe(box.current!);
    return () => observer.disconnect();
  }, []);
  useEffect(() => {
    if (isWide === undefined) return undefined;
    let shown: { destroy(): void } | undefined;
    // The language may arrive after the cleanup, when there was no view to destroy yet. Without
    // this flag, that late view would stay in the box beside its successor.
    let isOver = false;
    void loadLanguage(name).then((language) => {
      if (isOver) return;
      const extensions = [READING, codeColors(resolveCodeLanguage(name)), language ?? []];
      shown = isWide
        ? besideEachOther(box.current!, left, right, extensions)
        : inOne(box.current!, left, right, extensions);
    });
    return () => {
      isOver = true;
      shown?.destroy();
    };
  }, [isWide, left, right, name]);
  return <div ref={box} className="min-h-0 flex-1 overflow-auto [&_.cm-mergeView]:min-h-full" />;
}

const READING: Extension = [editorTheme, lineNumbers(), phrases(), withReadOnlyOptions()];

/** Styles what was there and isn't any more. */
const LEFT = EditorView.theme({
  "& .cm-changedLine.cm-changedLine": { backgroundColor: "hsl(var(--removed)) !important" },
});

function besideEachOther(parent: HTMLElement, left: string, right: string, extensions: Extension) {
  const sides = { a: { doc: left, extensions: [extensions, LEFT] }, b: { doc: right, extensions } };
  return new MergeView({ ...COMPARISON, ...sides, parent });
}

/**
 * The document is the new text; the old one is the original that it is compared with.
 */
function inOne(parent: HTMLElement, left: string, right: string, extensions: Extension) {
  const comparison = unifiedMergeView({ ...COMPARISON, original: left, mergeControls: false });
  return new EditorView({
    parent,
    state: EditorState.create({ doc: right, extensions: [extensions, comparison] }),
  });
}
