/*
 * Offers the kinds of things that can be put onto a page. Text goes in at once, pictures and media
 * through a hidden file input, and the other kinds through the picker open below the buttons. All
 * but files end in insert, which creates the element for the current page, finds it a place and
 * adds it. Formulas are drawn before that, and a failure there travels back to FormulaPanel, which
 * shows it.
 */
import { ChartColumn, Film, Image, type LucideIcon, Minus, Shapes, Sigma, Table2, Type } from "lucide-react";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { Presentation, SlideElement } from "#protocol/slides/model.ts";
import { normalizeSlideElement } from "#protocol/slides/normalize.ts";
import { newTableTheme } from "#protocol/slides/tables.ts";
import { cx } from "#src/ui/className.ts";
import { canvasToolsOf } from "../../canvas/canvasTools.ts";
import { insertImages, isMediaFile } from "../../canvas/images/insertImages.ts";
import type { SlideCanvasProps } from "../../canvas/slideCanvas.tsx";
import { renderLatexToSvg } from "../../elements/formulas/renderLatex.ts";
import { useDeck } from "../../store/deckScope.tsx";
import { editInStep } from "../../store/editInStep.ts";
import { chartStartingData } from "./chartStart.ts";
import { FORMULA_COLOR, FormulaPanel } from "./formulaPanel.tsx";
import { insertMedia } from "./insertMedia.ts";
import {
  createChartElement,
  createLatexElement,
  createLineElement,
  createShapeElement,
  createTableElement,
  createTextElement,
  deckOnPage,
  lightInkOf,
  placeFor,
} from "./newElements.ts";
import { ChartList, LineCatalog, ShapeGrid, TablePicker } from "./pickers.tsx";

type Picker = "shape" | "line" | "table" | "chart" | "latex";

/** What can be put onto the page. A press on a kind puts it there, or shows what there is of it. */
export function InsertPanel({
  onUploadImage,
  onImageError,
}: Pick<SlideCanvasProps, "onUploadImage" | "onImageError">) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  // One picker is open at all times, beginning with shapes; pressing its button again leaves it
  // open.
  const [picker, setPicker] = useState<Picker>("shape");
  const files = useRef<HTMLInputElement>(null);

  // The page is read at the time of the press, not of the render. Without a presentation or a page
  // nothing happens.
  const insert = (create: (presentation: Presentation) => SlideElement) => {
    const { presentation, currentPage } = deck.store.getState();
    const page = currentPage();
    if (!presentation || !page) return;
    // Normalized before placing, so that placeFor reckons with the element as it will be added.
    // Its answer is spread last and overrides what create had set.
    const element = normalizeSlideElement(create(deckOnPage(presentation, page)));
    const place = placeFor(element, presentation, page.elements);
    editInStep(deck, ({ addElement }) => addElement({ ...element, ...place }));
    // it is selected by now: its keys are at work on the page
    canvasToolsOf(deck).viewport()?.focus({ preventScroll: true });
  };
  // FormulaPanel awaits this: if the drawing is rejected, insert isn't reached and the reason
  // becomes the panel's error.
  const insertFormula = async ({ latex, color: chosen }: { latex: string; color: string }) => {
    const { presentation, currentPage } = deck.store.getState();
    const page = currentPage();
    if (!presentation || !page) return;
    // The standard colour gives way to the light ink if lightInkOf has one for the theme. Another
    // colour makes this false, so the next line takes it as chosen.
    const own = chosen === FORMULA_COLOR && lightInkOf(deckOnPage(presentation, page).theme);
    const color = own || chosen;
    const drawing = await renderLatexToSvg(latex, { color });
    // The store is read again in insert, so the formula goes onto the page that is open once the
    // drawing is done.
    insert((here) => createLatexElement(latex, color, drawing, here));
  };
  const headingOf = (index: number) => t("insert.table.heading", "标题 {{index}}", { index });

  // One input serves both buttons, so accept has to be set before the click that opens the dialog.
  const chooseFiles = (accept: string) => {
    files.current!.accept = accept;
    files.current!.click();
  };
  // Spread into a KindButton, this gives both its pressed look and its press.
  const opener = (name: Picker) => ({ isOpen: picker === name, onClick: () => setPicker(name) });

  return (
    <>
      <div className="grid grid-cols-4 gap-1 px-2 pb-3">
        <KindButton
          label={t("insert.text", "文本")}
          icon={Type}
          onClick={() =>
            insert((presentation) => createTextElement(t("insert.defaultText", "双击编辑文字"), presentation))
          }
        />
        <KindButton
          label={t("insert.image", "图片")}
          icon={Image}
          onClick={() => chooseFiles("image/*,video/*,audio/*")}
        />
        <KindButton label={t("insert.shape", "形状")} icon={Shapes} {...opener("shape")} />
        <KindButton label={t("insert.line.title", "线条")} icon={Minus} {...opener("line")} />
        <KindButton label={t("insert.table.title", "表格")} icon={Table2} {...opener("table")} />
        <KindButton label={t("insert.chart.title", "图表")} icon={ChartColumn} {...opener("chart")} />
        <KindButton label={t("insert.latex.title", "公式")} icon={Sigma} {...opener("latex")} />
        <KindButton
          label={t("element.type.video", "视频")}
          icon={Film}
          onClick={() => chooseFiles("video/*,audio/*")}
        />
      </div>
      <input
        ref={files}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          // Copied into an array first, as clearing the value below empties the input's list of
          // files, too.
          const chosen = Array.from(target.files ?? []);
          // Without this, choosing the same file again would be no change, and nothing would be
          // inserted.
          target.value = "";
          const options = { onUploadImage, onError: onImageError };
          // Sorted by the files themselves, not by the button that was pressed: a photo and a clip
          // chosen together go separate ways. A group without files is missing from the result,
          // hence the empty defaults.
          const { media = [], others = [] } = Object.groupBy(chosen, (file) =>
            isMediaFile(file) ? "media" : "others",
          );
          if (media.length > 0) void insertMedia(deck, media, options);
          if (others.length > 0) void insertImages(canvasToolsOf(deck), others, options);
        }}
      />
      {picker === "shape" && (
        <ShapeGrid
          onInsert={(preset) => insert((presentation) => createShapeElement(preset, presentation))}
        />
      )}
      {picker === "line" && (
        <LineCatalog
          onInsert={(preset) => insert((presentation) => createLineElement(preset, presentation))}
        />
      )}
      {picker === "table" && (
        <TablePicker
          onInsert={(rows, cols) =>
            insert(({ theme }) =>
              createTableElement(rows, cols, { theme: newTableTheme(theme) }, headingOf, lightInkOf(theme)),
            )
          }
        />
      )}
      {picker === "chart" && (
        <ChartList
          onInsert={(type) =>
            insert((presentation) =>
              createChartElement(
                type,
                chartStartingData(type, (key) => t(key)),
                presentation,
              ),
            )
          }
        />
      )}
      {picker === "latex" && <FormulaPanel onInsert={insertFormula} />}
    </>
  );
}

interface KindButtonProps {
  label: string;
  icon: LucideIcon;
  /** Whether the button is open and shows what there is of its kind. */
  isOpen?: boolean;
  onClick: () => void;
}

/**
 * Text, image and video pass no isOpen. aria-pressed is then left out, so they are announced as
 * plain buttons and not as toggles.
 */
function KindButton({ label, icon: Icon, isOpen, onClick }: KindButtonProps) {
  return (
    <button
      type="button"
      aria-pressed={isOpen}
      className={cx(
        "flex h-14 min-w-0 flex-col items-center justify-center gap-1 rounded-control text-xs hover:bg-hover",
        isOpen ? "bg-selected" : "text-muted hover:text-foreground",
      )}
      onClick={onClick}
    >
      <Icon size={18} aria-hidden />
      <span className="max-w-full truncate">{label}</span>
    </button>
  );
}
