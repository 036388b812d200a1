/*
 * Draws an earlier version of a deck, for looking only. The data for the version id are turned
 * into a presentation, and its pages become cards in a grid. deckFrom gives null for whatever
 * can't be drawn, and the preview then looks at the data: without any it offers a retry, otherwise
 * it says that there is no preview. Drawing is put off twice, since Pages mounts only the first
 * cards until asked for all, and a card draws its page only after it has come into sight.
 */
import { FileX } from "lucide-react";
import { useEffect, useMemo, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { VersionPreviewData } from "#protocol/api/version.ts";
import type { Presentation, SlidePage, SlideTheme } from "#protocol/slides/model.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { createLogger } from "#src/services/log.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useElementSize } from "#src/ui/useElementSize.ts";
import { PreviewFailed } from "#src/versions/previewFailed.tsx";
import { useVersionPreview } from "#src/versions/useVersionPreview.ts";
import { VersionHeading } from "#src/versions/versionHeading.tsx";
import type { VersionPreviewProps } from "#src/versions/versionSource.ts";
import { SlidePageView } from "../elements/slidePageView.tsx";

/**
 * A deck of 30 pages begins with 12 cards and a button for all 30; one of exactly 12 has no
 * button.
 */
const FIRST_PAGES = 12;
/**
 * Used for the grid's gap and for working out the column width, which must agree. A grid 816 wide
 * leaves (816 - 16) / 2 = 400 for each column.
 */
const GAP_PX = 16;

const log = createLogger("KivSlide");

/** What a deck was: its pages, in two columns. */
export function SlideVersionPreview({ versionId, version }: VersionPreviewProps) {
  const { t } = useTranslation("collab");
  const { data, isLoading, retry } = useVersionPreview(versionId);
  // Remembered, so the conversion doesn't run on every render and the pages keep their identity
  // while version and data stay the same.
  const deck = useMemo(() => deckFrom(versionId, version?.name ?? "", data), [versionId, version, data]);
  if (!version) return <p className="text-muted">{t("version.loadingInfo")}</p>;
  return (
    <>
      <VersionHeading version={version}>
        {deck && (
          <span className="text-muted tabular-nums">
            {t("version.pageCount", { count: data?.page_count ?? deck.pages.length })}
          </span>
        )}
      </VersionHeading>
      {isLoading ? (
        <Spinner late label={t("version.loading")} className="mx-auto mt-12" />
      ) : deck ? (
        <Pages key={versionId} {...deck} />
      ) : !data ? (
        <PreviewFailed onRetry={retry} />
      ) : (
        <EmptyState className="mt-12" icon={<FileX />} title={t("version.previewUnavailable")} />
      )}
    </>
  );
}

function deckFrom(id: string, name: string, data: VersionPreviewData | null): Presentation | null {
  // Missing data ends here too, as undefined isn't "slide". After this line the data are known to
  // be a slide version with a list of pages.
  if (data?.type !== "slide" || data.preview_unavailable || !Array.isArray(data.pages)) return null;
  try {
    // The name is spread last and so wins over one in the data. If the conversion throws, the
    // catch turns that into null, and the person sees the empty state while the heading stays.
    return projectToPresentation({ ...data, name }, id);
  } catch (error) {
    log.warn("[SlideVersionPreview] 转换版本数据失败:", error);
    return null;
  }
}

function Pages({ pages, theme, canvasWidth, canvasHeight }: Presentation) {
  const { t } = useTranslation("collab");
  // Begins anew for each version, because the preview gives Pages the version id as its key.
  const [isWhole, setWhole] = useState(false);
  const grid = useRef<HTMLDivElement>(null);
  // Before the first measurement the width is 0, which would make a column of -8; Math.max turns
  // that into 0, and the cards wait.
  const { width } = useElementSize(grid);
  return (
    <>
      <div ref={grid} className="mt-4 grid grid-cols-2" style={{ gap: GAP_PX }}>
        {(isWhole ? pages : pages.slice(0, FIRST_PAGES)).map((page, at) => (
          <SlideVersionPageCard
            key={page.id}
            page={page}
            theme={theme}
            canvasWidth={canvasWidth}
            canvasHeight={canvasHeight}
            colWidth={Math.max(0, (width - GAP_PX) / 2)}
            label={t("kivslide:page.number", { index: at + 1 })}
            elementCountLabel={t("version.slideElementCount", { count: page.elements.length })}
          />
        ))}
      </div>
      {!isWhole && pages.length > FIRST_PAGES && (
        <Button className="mx-auto mt-4 flex" onClick={() => setWhole(true)}>
          {t("version.showAllPages", { count: pages.length })}
        </Button>
      )}
    </>
  );
}

/**
 * The canvas size is in the deck's own units and colWidth in pixels on the screen. Their ratio is
 * the scale: a column of 400 for a canvas 1600 wide gives 0.25.
 */
interface SlideVersionPageCardProps {
  page: SlidePage;
  theme: SlideTheme;
  canvasWidth: number;
  canvasHeight: number;
  /** The width of a column; 0 until it is known. */
  colWidth: number;
  label: string;
  elementCountLabel: string;
}

/** A page of an older version, drawn when it comes into sight. */
function SlideVersionPageCard({
  page,
  theme,
  canvasWidth,
  canvasHeight,
  colWidth,
  label,
  elementCountLabel,
}: SlideVersionPageCardProps) {
  const card = useRef<HTMLElement>(null);
  // Only ever goes to true, so a page once drawn stays when it is scrolled away.
  const [wasSeen, setSeen] = useState(false);
  // Watches from mounting until the card goes. The frame has the canvas's aspect ratio from the
  // start, so an undrawn card already takes up its full height; without that the cards would
  // collapse and many more would be in sight at once.
  useEffect(() => {
    const sight = new IntersectionObserver(
      (entries) => entries.some((entry) => entry.isIntersecting) && setSeen(true),
      { rootMargin: "400px" },
    );
    // The figure is rendered in every case and effects run after refs are set, so the element is
    // there.
    sight.observe(card.current!);
    return () => sight.disconnect();
  }, []);
  return (
    <figure ref={card} className="min-w-0">
      <div
        className="overflow-hidden rounded-control border border-line bg-surface"
        style={{ aspectRatio: `${canvasWidth} / ${canvasHeight}` }}
      >
        {wasSeen && colWidth > 0 && (
          <SlidePageView
            page={page}
            theme={theme}
            canvasWidth={canvasWidth}
            canvasHeight={canvasHeight}
            scale={colWidth / canvasWidth}
          />
        )}
      </div>
      <figcaption className="mt-1 flex gap-2 text-sm text-muted">
        <span>{label}</span>
        <span className="ml-auto tabular-nums">{elementCountLabel}</span>
      </figcaption>
    </figure>
  );
}
