/*
 * Mounts an imperatively drawn grid into a div and keeps it in step with React. Creation happens
 * in a layout effect; later renders push their props into the open grid, and changed words follow
 * in an effect of their own. The overlays that the grid hands back are rendered by React above it.
 * When the effects end, the grid's memory is kept in a ref and given to the next one that is
 * created.
 */
import { type Ref, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from "react";
import type { TFunction } from "i18next";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { GridOverlays } from "../editors/cellEditors.tsx";
import type { GridHandle, GridProps } from "../engine/types.ts";
import {
  createGrid,
  type GridMemory,
  type GridOverlaySource,
  type GridWords,
  type OpenGrid,
} from "./createGrid.ts";

interface GridComponentProps extends GridProps {
  /** The engine: changed records go there, past React. */
  gridRef?: Ref<GridHandle>;
  className?: string;
}

/** The grid as a component: it only hands on what it is given. */
export function Grid({ gridRef, className, ...props }: GridComponentProps) {
  const element = useRef<HTMLDivElement>(null);
  const opened = useRef<OpenGrid>(null);
  const memory = useRef<GridMemory>(undefined);
  // State, not a ref, because the overlays exist only after the first render and must cause
  // another.
  const [overlays, setOverlays] = useState<GridOverlaySource | null>(null);
  const words = useGridWords();
  // The creating effect has no dependencies and would otherwise see the props of the first render
  // when it runs again.
  const newest = useRef({ props, words });
  // Runs after each render and must stand before the creating effect, which reads what is stored
  // here. On the first pass no grid is open, so nothing is set.
  useLayoutEffect(() => {
    newest.current = { props, words };
    opened.current?.set(props);
  });

  // A pane that hides ends its effects, and so the grid.
  useLayoutEffect(() => {
    const { props: first, words: firstWords } = newest.current;
    const grid = createGrid(element.current!, first, firstWords, memory.current);
    opened.current = grid;
    setOverlays(grid.overlays);
    return () => {
      grid.end();
      memory.current = grid.remember();
      // From here on a render finds no grid and cannot push props into an ended one.
      opened.current = null;
      setOverlays(null);
    };
  }, []);
  // Stands after the creating effect, as layout effects run in order and the grid must be open by
  // then.
  useImperativeHandle(gridRef, () => opened.current!, []);
  useEffect(() => opened.current?.setWords(words), [words]);

  return (
    <div className={cx("relative size-full overflow-clip bg-surface", className)}>
      <div ref={element} className="absolute inset-0" />
      {overlays && <GridOverlays grid={overlays} />}
    </div>
  );
}

function useGridWords(): GridWords {
  const { t, i18n } = useTranslation("table");
  // Kept in state so that the object stays the same until the language changes; a fresh one per
  // render would send the words to the grid each time.
  const [words, setWords] = useState(() => ({ language: "", words: wordsBy(t) }));
  // Setting state while rendering makes React render again at once, and the comparison ends the
  // loop.
  if (words.language !== i18n.language) setWords({ language: i18n.language, words: wordsBy(t) });
  return words.words;
}

function wordsBy(t: TFunction<"table">): GridWords {
  return {
    addRow: t("grid.addRow", "添加记录"),
    summary: t("grid.summary", "统计"),
    newLine: t("grid.editorShiftEnterHint", "Shift+Enter 换行"),
    grid: t("grid.label", "表格"),
    empty: t("grid.emptyCell", "空"),
    noRows: t("grid.noRows", "没有记录，按 Enter 添加"),
    checked: t("grid.checked", "已勾选"),
    unchecked: t("grid.unchecked", "未勾选"),
    cell: ({ column, value, row, isReadonly }) =>
      isReadonly
        ? t("grid.readonlyCell", "{{column}}：{{value}}，第 {{row}} 行，只读", { column, value, row })
        : t("grid.cell", "{{column}}：{{value}}，第 {{row}} 行", { column, value, row }),
    selected: (rows, columns) =>
      t("grid.selectedCells", "已选 {{rows}} 行 {{columns}} 列", { rows, columns }),
  };
}
