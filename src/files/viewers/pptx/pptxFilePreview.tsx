/*
 * Loads a presentation and shows it in one of two ways. `load` first asks `renderOffice` for
 * finished pages; if there are none, it reads the deck into elements that `Deck` draws itself,
 * with the reasons for the plainer view as warnings. `Deck` lays the slides out in one scrolling
 * column at places computed from a common step, and mounts only those near the current page. The
 * scroll position is what decides the page: the page buttons only scroll, and the scroll event
 * then updates the number.
 */
import { useLayoutEffect, useMemo, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { OfficePage } from "#protocol/host/files.ts";
import { createLogger } from "#src/services/log.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { NotShown } from "../notShown.tsx";
import { OfficeRenderedPagesViewer } from "../office/officeRenderedPagesViewer.tsx";
import { type OfficeFile, renderOffice } from "../office/renderOffice.ts";
import { PageSteps } from "../pageSteps.tsx";
import { useElementSize } from "#src/ui/useElementSize.ts";
import { type ReadPresentation, readPresentation } from "../../presentations.ts";
import { readViewedFile, useLoaded, type ViewedFile } from "../viewedFile.ts";

export type PptxFilePreviewProps = ViewedFile & { filename?: string; className?: string };

const MAX_BYTES = 100 * 1024 * 1024;
const log = createLogger("Files");

/** A presentation as an office program draws it, or as well as we can. */
export default function PptxFilePreview({ data, filePath, filename, className }: PptxFilePreviewProps) {
  const { t } = useTranslation("context");
  // `||` rather than `??`, so that an empty name from the path also gives way to the fixed one.
  const name = filename ?? (fileNameOf(filePath ?? "") || "presentation.pptx");
  // Keeps one object while its parts stay the same, so that a mere render hands `useLoaded` no new
  // source.
  const source = useMemo(() => ({ file: data ?? filePath, name }), [data, filePath, name]);
  const { result, error } = useLoaded(source, load);
  return (
    <div className={cx("flex h-full min-h-0 flex-1 flex-col", className)}>
      {result && "pages" in result ? (
        <OfficeRenderedPagesViewer preview={{ pages: result.pages }} filename={name} />
      ) : result ? (
        <Deck deck={result} name={name} />
      ) : error ? (
        <NotShown error={error} title={t("folder.errors.pptxParseFailed", "PPTX 文件解析失败")} />
      ) : (
        <Spinner size={20} className="m-auto text-muted" />
      )}
    </div>
  );
}

/**
 * Has no `pages` of its own at the top: by that key the preview tells this result from finished
 * pages.
 */
interface ShownDeck {
  presentation: ReadPresentation;
  /** Why the deck isn't shown more exactly. */
  warnings: readonly string[];
}

async function load(
  { file, name }: OfficeFile,
  signal: AbortSignal,
): Promise<{ pages: OfficePage[] } | ShownDeck> {
  // says at once when it is too large for anybody
  const bytes = await readViewedFile(file, MAX_BYTES, signal);
  // Having no pages is no failure here, with or without an error: reading the elements comes next.
  // Only what is thrown reaches the preview as `error`.
  const drawn = await renderOffice({ file, name });
  if (drawn.pages) return { pages: drawn.pages };
  if (drawn.error) log.info("high-fidelity preview unavailable, falling back", drawn.error);
  const presentation = await readPresentation(bytes, name);
  const { pageCount: slideCount, warnings } = presentation;
  log.info("element preview ready", { slideCount, highFidelityFailed: drawn.error !== undefined });
  // Goes before the deck's own warnings, as it explains why the view is plainer at all.
  const why = drawn.error && `High fidelity page preview unavailable: ${drawn.error}`;
  return { presentation, warnings: why ? [why, ...warnings] : warnings };
}

const GAP_PX = 12;
const MOST_ENLARGED = 1.5;

function Deck({ deck: { presentation, warnings }, name }: { deck: ShownDeck; name: string }) {
  const { t } = useTranslation("context");
  const { width: pageWidth, height: pageHeight, pageCount, Surroundings, renderPage } = presentation;
  const scroller = useRef<HTMLDivElement>(null);
  const { width } = useElementSize(scroller);
  const [page, setPage] = useState(1);
  // Fits the slide between two gaps, but enlarges it at most by half. With 1000 pixels for a slide
  // of 1280 it is (1000 - 24) / 1280 = 0.7625; a slide of 640 would get 1.525 and stays at 1.5.
  // The inner `max` keeps the scale positive before the width has been measured.
  const scale = Math.min(MOST_ENLARGED, Math.max(1, width - 2 * GAP_PX) / pageWidth);
  // From the top of one slide to the top of the next. All slides have the same size, so places
  // follow from the index alone: at 0.7625 a height of 720 gives 549 + 12 = 561.
  const step = pageHeight * scale + GAP_PX;

  // The page for the effect below, which must not run when only the page changes: it would pull
  // the reader back to the slide's top while scrolling.
  const at = useRef(page);
  // A new width changes the step and with it the place of each slide. This returns to the same
  // page before anything is painted.
  useLayoutEffect(() => {
    scroller.current?.scrollTo({ top: (at.current - 1) * step });
  }, [step]);
  const goTo = (next: number) => scroller.current?.scrollTo({ top: (next - 1) * step });
  const noteScroll = () => {
    // The next page counts from half a step on: with a step of 561, a scroll of 300 is already
    // page 2. The `min` holds the number at the last page.
    at.current = Math.min(pageCount, Math.round(scroller.current!.scrollTop / step) + 1);
    setPage(at.current);
  };

  if (pageCount === 0) return <NotShown title={t("folder.status.noPagesFound", "没有可显示的页面")} />;
  return (
    <>
      <div className="flex h-8 shrink-0 items-center gap-2 border-b border-line px-2">
        <PageSteps page={page} count={pageCount} onPage={goTo} />
        {warnings.length > 0 && (
          <span title={warnings.join("\n")} className="ml-auto truncate text-sm text-muted">
            {warnings.join(" · ")}
          </span>
        )}
      </div>
      <div
        ref={scroller}
        role="region"
        aria-label={name}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- for the keys that scroll
        tabIndex={0}
        onScroll={noteScroll}
        className="relative min-h-0 flex-1 overflow-y-auto bg-sunken focus-visible:-outline-offset-2"
      >
        <div style={{ height: pageCount * step + GAP_PX }}>
          <Surroundings>
            {width > 0 &&
              Array.from({ length: pageCount }, (_, index) =>
                Math.abs(index + 1 - page) > SLIDES_AROUND ? null : (
                  <div
                    key={index}
                    className="absolute overflow-hidden ring-1 ring-line"
                    style={{
                      top: index * step + GAP_PX,
                      left: (width - pageWidth * scale) / 2,
                      width: pageWidth * scale,
                      height: pageHeight * scale,
                    }}
                  >
                    {renderPage(index, scale)}
                  </div>
                ),
              )}
          </Surroundings>
        </div>
      </div>
    </>
  );
}

/** How many slides are there before and behind the one that somebody is at. */
const SLIDES_AROUND = 6;
