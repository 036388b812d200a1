/*
 * Shows a text of HTML as a rendered page or as source, with two buttons to change between them.
 * The page goes through `buildSandboxedHtmlDocument`, and the count of slides it returns decides
 * the rest. Without slides `SitePage` takes over, with the sandboxed copy as its fallback; with
 * slides that copy is drawn itself, scaled to the room, beneath keys that step through the deck.
 * The slide's index lives in `HtmlPage`, which is unmounted while the source shows, so coming back
 * begins at the first slide.
 */
import { ChevronLeft, ChevronRight } from "lucide-react";
import { type ReactNode, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ForeignFrame } from "../foreignFrame.tsx";
import { CodeFilePreview } from "./codeFilePreview.tsx";
import { SitePage } from "./sitePage.tsx";
import { buildSandboxedHtmlDocument } from "./sandboxedHtml.ts";
import { useSize } from "./useSize.ts";

export interface HtmlFilePreviewProps {
  content: string;
  fileName: string;
  /** Whether this is only the beginning of the file, of which no page can be made. */
  truncated?: boolean;
  className?: string | undefined;
  /** The file's path on this computer. */
  filePath?: string | undefined;
  /** The folder to which its page belongs, with styles, scripts and pictures; by default the one in which it lies. */
  folder?: string | undefined;
  onLink?: ((address: string, isOutside?: boolean) => void) | undefined;
}

/** A page of HTML as it is meant to look, or as it is written. */
export function HtmlFilePreview({
  content,
  fileName,
  truncated = false,
  className,
  ...place
}: HtmlFilePreviewProps) {
  const { t } = useTranslation("chat");
  // Holds the person's choice apart from `truncated`, which overrules it without changing it: once
  // the whole text is there, the page shows unless the source was asked for.
  const [wantsSource, setWantsSource] = useState(false);
  const isSource = wantsSource || truncated;
  return (
    <div data-testid="html-file-preview" className={cx("flex min-h-0 flex-1 flex-col", className)}>
      <div className="flex h-9 shrink-0 items-center gap-1 px-3">
        <Button
          size="small"
          variant="ghost"
          aria-pressed={!isSource}
          disabled={truncated}
          className="aria-pressed:bg-selected"
          onClick={() => setWantsSource(false)}
        >
          {t("htmlPreview.page", "页面预览")}
        </Button>
        <Button
          size="small"
          variant="ghost"
          aria-pressed={isSource}
          className="aria-pressed:bg-selected"
          onClick={() => setWantsSource(true)}
        >
          {t("htmlPreview.source", "查看源码")}
        </Button>
      </div>
      {isSource ? (
        <CodeFilePreview content={content} fileName={fileName} truncated={truncated} />
      ) : (
        <HtmlPage content={content} fileName={fileName} {...place} />
      )}
    </div>
  );
}

/**
 * A slide is laid out at this size whatever the room, and then shrunk as a picture would be, so
 * its lines break alike in a small pane and a large one.
 */
const SLIDE = { width: 1280, height: 720 };

/** The page alone. Slides show one at a time, as large as there is room. */
export function HtmlPage({
  content,
  fileName,
  ...place
}: Omit<HtmlFilePreviewProps, "truncated" | "className">) {
  // The index is kept with the content it belongs to, so that a comparison while rendering finds
  // an old one. Setting state here makes React render again before it paints, and the comparison
  // keeps that from going on forever. The rest of the present pass still has the old index, which
  // `buildSandboxedHtmlDocument` clamps to the new deck.
  const [shown, setShown] = useState({ content, pageIndex: 0 });
  // another deck begins with its first slide
  if (shown.content !== content) setShown({ content, pageIndex: 0 });
  const { pageIndex } = shown;
  // The other slides are hidden inside the document, so a step to another slide parses the content
  // again and gives another `srcDoc`.
  const { srcDoc, pageCount } = useMemo(
    () => buildSandboxedHtmlDocument(content, pageIndex),
    [content, pageIndex],
  );
  const frame = (className: string) => (
    <div data-testid="html-preview-frame" className={cx("flex min-h-0", className)}>
      <ForeignFrame kind="closed" html={srcDoc} title={fileName} className="flex-1" />
    </div>
  );
  // `SitePage` gets the content as written, not `srcDoc`: the policy in the sandboxed copy would
  // keep out the files beside the page.
  if (pageCount === 0) return <SitePage {...{ content, fileName }} {...place} fallback={frame("flex-1")} />;
  return (
    <>
      <SlideKeys {...{ pageIndex, pageCount }} onChange={(next) => setShown({ content, pageIndex: next })} />
      <FittedSlide>{frame("size-full")}</FittedSlide>
    </>
  );
}

interface SlideKeysProps {
  pageIndex: number;
  pageCount: number;
  onChange: (pageIndex: number) => void;
}

/**
 * Counts from 0 inside and from 1 for the reader: index 2 of 5 reads "3 / 5". The keys are
 * disabled at both ends, which keeps the index passed to `onChange` from 0 to `pageCount - 1`.
 */
function SlideKeys({ pageIndex, pageCount, onChange }: SlideKeysProps) {
  const { t } = useTranslation("chat");
  return (
    <div className="flex h-9 shrink-0 items-center justify-center gap-1">
      <IconButton
        size="small"
        label={t("htmlPreview.previous", "上一页")}
        disabled={pageIndex === 0}
        onClick={() => onChange(pageIndex - 1)}
      >
        <ChevronLeft size={14} />
      </IconButton>
      <span aria-live="polite" className="text-sm text-muted tabular-nums">
        {pageIndex + 1} / {pageCount}
      </span>
      <IconButton
        size="small"
        label={t("htmlPreview.next", "下一页")}
        disabled={pageIndex === pageCount - 1}
        onClick={() => onChange(pageIndex + 1)}
      >
        <ChevronRight size={14} />
      </IconButton>
    </div>
  );
}

function FittedSlide({ children }: { children: ReactNode }) {
  const [room, ref] = useSize(SLIDE);
  // The tighter side decides, and 1 as the limit keeps a slide from being enlarged: a room of 640
  // by 720 gives min(0.5, 1, 1) = 0.5, so the slide is 640 by 360.
  const scale = Math.min(room.width / SLIDE.width, room.height / SLIDE.height, 1);
  return (
    <div ref={ref} className="relative min-h-0 flex-1 overflow-hidden">
      <div
        className="absolute top-1/2 left-1/2"
        style={{ ...SLIDE, transform: `translate(-50%, -50%) scale(${scale})` }}
      >
        {children}
      </div>
    </div>
  );
}
