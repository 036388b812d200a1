import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { OfficePage } from "#protocol/host/files.ts";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { VirtualList, type VirtualListHandle } from "#src/ui/virtualList.tsx";
import { toLocalFileUrl } from "../../localFileUrl.ts";
import { NotShown } from "../notShown.tsx";
import { PageSteps } from "../pageSteps.tsx";
import { askPdf } from "../pdf/askPdf.ts";
import { useCanvas } from "../pdf/pdfPage.tsx";
import { PdfPages, type PdfPagesHandle } from "../pdf/pdfPages.tsx";
import { usePdf } from "../pdf/usePdf.ts";

export interface OfficeRenderedPagesViewerProps {
  /** The pages as the host has drawn them, all in one PDF. */
  preview: { pages: readonly OfficePage[] };
  filename?: string | undefined;
  className?: string;
}

/** The pages of an office file as an office program draws them, with all of them small at the side. */
export function OfficeRenderedPagesViewer({ preview, filename, className }: OfficeRenderedPagesViewerProps) {
  const { t } = useTranslation("context");
  const path = preview.pages[0]?.path;
  if (path) return <Pages key={path} path={path} filename={filename || "Document"} className={className} />;
  return (
    <EmptyState
      className={cx("m-auto", className)}
      icon="file"
      title={t("folder.status.noPagesFound", "没有可显示的页面")}
    />
  );
}

const THUMBNAIL_PX = 148;

function Pages({
  path,
  filename,
  className,
}: {
  path: string;
  filename: string;
  className: string | undefined;
}) {
  const { pdf, error } = usePdf(toLocalFileUrl(path));
  const [page, setPage] = useState(1);
  const scroller = useRef<HTMLDivElement>(null);
  const stage = useRef<PdfPagesHandle>(null);
  const rail = useRef<VirtualListHandle>(null);
  const select = (next: number) => stage.current?.goTo(next);
  if (error) return <NotShown error={error} />;
  if (!pdf) return <Spinner size={20} className="m-auto text-muted" />;
  return (
    <div className={cx("@container flex h-full min-h-0 flex-1 flex-col", className)}>
      <div className="flex h-8 shrink-0 items-center gap-2 border-b border-line px-2">
        <PageSteps page={page} count={pdf.numPages} onPage={select} />
        <span className="ml-auto max-w-[55%] truncate text-sm text-muted">{filename}</span>
      </div>
      <div className="flex min-h-0 flex-1">
        <VirtualList
          items={Array.from({ length: pdf.numPages }, (_, at) => at + 1)}
          keyOf={String}
          rowHeight={120}
          listRef={rail}
          data-testid="office-rendered-thumbnail-rail"
          className="w-[212px] shrink-0 border-r border-line py-2 @max-[680px]:hidden"
        >
          {(number) => (
            <Thumbnail
              pdf={pdf}
              number={number}
              label={`${filename} thumbnail ${number}`}
              isSelected={number === page}
              onSelect={() => select(number)}
            />
          )}
        </VirtualList>
        <PdfPages
          pdf={pdf}
          label={filename}
          zoom={1}
          onPage={(next) => {
            setPage(next);
            rail.current?.scrollTo(next - 1);
          }}
          bboxes={undefined}
          onBboxClick={undefined}
          scrollerRef={scroller}
          handleRef={stage}
          place={undefined}
        />
      </div>
    </div>
  );
}

interface ThumbnailProps {
  pdf: PDFDocumentProxy;
  number: number;
  label: string;
  isSelected: boolean;
  onSelect: () => void;
}

function Thumbnail({ pdf, number, label, isSelected, onSelect }: ThumbnailProps) {
  const [page, setPage] = useState<PDFPageProxy>();
  useEffect(() => {
    askPdf(() => pdf.getPage(number))?.then(setPage, () => undefined);
  }, [pdf, number]);
  const canvas = useCanvas(page, THUMBNAIL_PX);
  const { width, height } = page?.getViewport({ scale: 1 }) ?? { width: 4, height: 3 };
  return (
    <button
      type="button"
      aria-label={label}
      aria-current={isSelected || undefined}
      data-testid="office-rendered-thumbnail"
      onClick={onSelect}
      className="mx-auto flex items-start gap-2 py-1.5 text-xs text-muted tabular-nums"
    >
      <span className="w-5 text-end">{number}</span>
      <span
        ref={canvas}
        style={{ width: THUMBNAIL_PX, height: (THUMBNAIL_PX * height) / width }}
        className={cx(
          "block bg-white ring-1 ring-line [&>canvas]:size-full",
          isSelected && "ring-2 ring-foreground",
        )}
      />
    </button>
  );
}
