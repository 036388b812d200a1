/*
 * Shows a PDF with a toolbar for paging, zooming, finding, printing and saving. `usePdf` turns the
 * bytes or address into a loaded document, a request for a password or an error, and the viewer
 * draws the one that is there. Page, zoom and the find bar's state live in `PdfViewer`: the pages
 * report the page in sight through `onPage`, while page steps and search move them through the
 * handle in `pages`. Zoom changes come from the buttons, in fixed steps, or from the wheel,
 * smoothly.
 */
import { Minus, Plus, Printer, Search } from "lucide-react";
import { type KeyboardEvent, type SubmitEvent, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { downloadBlobWithToasts } from "#src/opening/storedFiles.ts";
import { inPercent } from "#src/services/figures.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Input } from "#src/ui/input.tsx";
import { matchesKeys } from "#src/ui/keys.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { DownloadButton } from "../../downloadButton.tsx";
import { downloadUrlWithToasts } from "../../downloadFile.ts";
import { NotShown } from "../notShown.tsx";
import { PageSteps } from "../pageSteps.tsx";
import type { PdfBbox } from "./bboxHighlightLayer.tsx";
import { PdfFindBar } from "./pdfFindBar.tsx";
import { PdfPages, type PdfPagesHandle } from "./pdfPages.tsx";
import { printPdf } from "./printPdf.ts";
import { type LoadedPdf, usePdf } from "./usePdf.ts";

/**
 * Exactly one of `data` and `fileUrl` is given; the union at the end makes the compiler refuse
 * both or neither.
 */
export type PdfViewerProps = {
  filename?: string;
  /** Whether the viewer offers a download; false where something around it does. */
  showDownload?: boolean;
  className?: string;
  /** Places that are marked, by their page. */
  bboxes?: Readonly<Record<number, readonly PdfBbox[]>>;
  onBboxClick?: (bbox: PdfBbox) => void;
} & (
  | { data: Uint8Array; fileUrl?: undefined }
  /** The file whose pages load, as `toLocalFileUrl` gives its address. */
  | { fileUrl: string; data?: undefined }
);

/**
 * Must stay in rising order: the buttons take the nearest entry on either side, and the first and
 * last are also the limits for the wheel. From 1.1, zooming in gives 1.25 and zooming out gives 1.
 */
const ZOOMS = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2, 3, 4, 6];

/** A PDF to be read, however long it is. Its scripts never run. */
export default function PdfViewer(props: PdfViewerProps) {
  const { data, fileUrl, filename = "PDF", showDownload = true, className, bboxes, onBboxClick } = props;
  const { t } = useTranslation(["context", "chat"]);
  // `usePdf` compares this by identity, so a caller that passes a new `Uint8Array` at each render
  // would have the document opened again each time.
  const file = data ?? fileUrl;
  const { pdf, error, lock } = usePdf(file);
  const [page, setPage] = useState(1);
  const [zoom, setZoom] = useState(1);
  const [isSearching, setSearching] = useState(false);
  const scroller = useRef<HTMLDivElement>(null);
  const pages = useRef<PdfPagesHandle>(null);
  // The scrolling element exists only once a PDF is there, which is why the hook is told about
  // that too.
  useZoomByWheel(scroller, pdf !== undefined, setZoom);

  // Takes over only the two shortcuts it knows. Any other key leaves before `preventDefault`, so
  // that scrolling and typing go on as usual.
  const readKeys = (event: KeyboardEvent) => {
    if (!pdf) return;
    if (matchesKeys(event.nativeEvent, "Mod+F")) setSearching(true);
    else if (matchesKeys(event.nativeEvent, "Mod+P")) void printPdf(file);
    else return;
    // Otherwise the browser would open its own search or print the whole window.
    event.preventDefault();
    event.stopPropagation();
  };
  // These returns stand after all hooks, whose order must be the same at each render. `usePdf`
  // replaces its whole state with each report, so a fitting password makes the lock give way to
  // the document.
  if (error) return <Failure error={error} />;
  if (lock) return <Lock {...lock} />;
  if (!pdf) return <Spinner size={20} className="m-auto text-muted" />;
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- keys that mean the document, wherever the focus is in it
    <div onKeyDown={readKeys} className={cx("relative flex h-full min-h-0 flex-1 flex-col", className)}>
      <div className="flex h-8 shrink-0 items-center gap-1 border-b border-line px-2">
        <PageSteps page={page} count={pdf.numPages} onPage={(next) => pages.current?.goTo(next)} />
        <span className="ml-auto flex items-center gap-1 text-sm text-muted">
          <IconButton
            size="small"
            label={t("chat:preview.zoomOut", "缩小")}
            disabled={zoom <= ZOOMS[0]!}
            onClick={() => setZoom(ZOOMS.findLast((step) => step < zoom) ?? zoom)}
          >
            <Minus size={14} />
          </IconButton>
          <Button
            variant="quiet"
            size="small"
            title={t("chat:preview.zoomReset", "原始大小")}
            onClick={() => setZoom(1)}
            className="w-12 tabular-nums"
          >
            {inPercent(zoom)}
          </Button>
          <IconButton
            size="small"
            label={t("chat:preview.zoomIn", "放大")}
            disabled={zoom >= ZOOMS.at(-1)!}
            onClick={() => setZoom(ZOOMS.find((step) => step > zoom) ?? zoom)}
          >
            <Plus size={14} />
          </IconButton>
          <IconButton
            size="small"
            label={t("pages.find", "在文档中查找")}
            shortcut="Mod+F"
            pressed={isSearching}
            onClick={() => setSearching(!isSearching)}
          >
            <Search size={14} />
          </IconButton>
          <IconButton
            size="small"
            label={t("pages.print", "打印")}
            shortcut="Mod+P"
            onClick={() => void printPdf(file)}
          >
            <Printer size={14} />
          </IconButton>
          {showDownload && (
            <DownloadButton
              size="small"
              download={() =>
                data
                  ? downloadBlobWithToasts(
                      new Blob([data as BlobPart], { type: "application/pdf" }),
                      filename,
                    )
                  : downloadUrlWithToasts({ url: fileUrl }, filename)
              }
            />
          )}
        </span>
      </div>
      <PdfPages
        pdf={pdf}
        label={filename}
        zoom={zoom}
        onPage={setPage}
        scrollerRef={scroller}
        handleRef={pages}
        place={fileUrl && `pdf/${placeOf(fileUrl)}`}
        bboxes={bboxes}
        onBboxClick={onBboxClick}
      />
      {isSearching && (
        <PdfFindBar
          pdf={pdf}
          pages={scroller}
          onShow={(number) => pages.current?.goTo(number)}
          onClose={() => {
            setSearching(false);
            // The focused input goes away with the bar. Without this the focus would leave the
            // viewer, and `readKeys` would hear no more shortcuts; `preventScroll` keeps the
            // reader's place.
            scroller.current?.focus({ preventScroll: true });
          }}
        />
      )}
    </div>
  );
}

/** The file's place, without the key in its address, which is another one at each start. */
const placeOf = (fileUrl: string) => URL.parse(fileUrl)?.pathname.split("/").slice(3).join("/") ?? fileUrl;

/** Zooms with the key that enlarges a web page, or two fingers: else the whole window would grow. */
function useZoomByWheel(
  scroller: { current: HTMLElement | null },
  isReady: boolean,
  setZoom: (change: (zoom: number) => number) => void,
) {
  useEffect(() => {
    // While nothing is loaded the ref is empty. `isReady` among the dependencies runs the effect
    // again as soon as the element has been mounted.
    const element = isReady ? scroller.current : null;
    const zoom = (event: WheelEvent) => {
      // A plain wheel turn is left alone and scrolls. Pinching on a touchpad arrives as a wheel
      // event with `ctrlKey` set.
      if (!event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      // The exponent makes equal turns in and out cancel each other. A mouse's notch of 100 counts
      // as 50 and gives a factor of about 0.78; a pinch step of -10 gives about 1.05.
      const factor = Math.exp(-Math.max(-50, Math.min(50, event.deltaY)) / 200);
      // Builds on the latest zoom rather than the rendered one, since several events may come
      // before the next render. The result may lie between the steps of `ZOOMS`, but stays within
      // 0.25 and 6.
      setZoom((known) => Math.min(ZOOMS.at(-1)!, Math.max(ZOOMS[0]!, known * factor)));
    };
    // React listens to the wheel passively, where `preventDefault` does nothing, so the listener
    // is added by hand.
    element?.addEventListener("wheel", zoom, { passive: false });
    return () => element?.removeEventListener("wheel", zoom);
  }, [scroller, isReady, setZoom]);
}

/**
 * Asks for the password and hands it to `open`, which answers the waiting PDF.js task. If it
 * didn't fit, the same form is rendered again with `isWrong`, and what was typed is still in it.
 */
function Lock({ isWrong, open }: NonNullable<LoadedPdf["lock"]>) {
  const { t } = useTranslation("context");
  const [password, setPassword] = useState("");
  const submit = (event: SubmitEvent) => {
    // Submitting a form would otherwise load the page anew.
    event.preventDefault();
    open(password);
  };
  return (
    <NotShown
      title={t("pages.locked", "此文档受密码保护")}
      description={isWrong ? t("pages.wrongPassword", "密码不正确，请重试") : undefined}
      action={
        <form onSubmit={submit} className="flex gap-2">
          <Input
            type="password"
            autoComplete="off"
            invalid={isWrong}
            aria-label={t("pages.password", "密码")}
            placeholder={t("pages.password", "密码")}
            value={password}
            onChange={({ target }) => setPassword(target.value)}
          />
          <Button type="submit" variant="primary" disabled={!password}>
            {t("pages.open", "打开")}
          </Button>
        </form>
      }
    />
  );
}

function Failure({ error }: { error: unknown }) {
  const { t } = useTranslation(["context", "chat"]);
  // PDF.js gives this name to the error for a file whose structure it can't read. Failed requests
  // and a worker that didn't start get the general title.
  const isDamaged = (error as Error).name === "InvalidPDFException";
  return (
    <NotShown
      error={error}
      title={
        isDamaged
          ? t("file.damaged", "文件已损坏，或不是它名称所示的类型")
          : t("chat:preview.pdfLoadFailed", "PDF 加载失败")
      }
    />
  );
}
