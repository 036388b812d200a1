/*
 * Draws a shared file from what its preview carries: either content that came inline, or an
 * address to load from. Inline pictures and media with an address go straight to `MediaView`,
 * while inline text is encoded to bytes and drawn by the registry's text format. Other files must
 * first match a format and its size limit, and only then are their bytes fetched, so a file that
 * can't be drawn costs no download.
 */
import { FileText } from "lucide-react";
import { type ReactNode, useMemo } from "react";
import { useTranslation } from "react-i18next";
import type { SharedFilePreview } from "#protocol/api/sessionShare.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { MediaView } from "./formats/mediaView.tsx";
import type { LocalFilePreviewFormat } from "./formats/registry.ts";
import { localFilePreviewRegistry as formats } from "./previewFormats.ts";
import { useAttachmentBuffer } from "./useAttachmentBuffer.ts";

/** A file of a colleague's computer, as far as it can be shown. */
export function SharedFilePreviewBody({ preview }: { preview: SharedFilePreview }) {
  const { t } = useTranslation("chat");
  const { filename, preview_kind: kind, size_bytes: size, transport } = preview;
  if (transport.mode === "inline") {
    const { data } = transport;
    if (data.kind === "image")
      return <MediaView kind="image" address={`data:${data.mime};base64,${data.content}`} name={filename} />;
    return (
      <>
        {data.truncated && (
          <StatusNotice
            title={t("sharedPane.previewTruncated", "文件较大，仅显示开头部分（只读）")}
            className="m-2"
          />
        )}
        <SharedText text={data.content} fileName={filename} />
      </>
    );
  }
  if (kind === "image" || kind === "video" || kind === "audio")
    return <MediaView kind={kind} address={transport.url} name={filename} />;
  // The name is asked first. A PDF whose name leads to no format still gets one through `kind`.
  const format = formats.getByPath(filename) ?? (kind === "pdf" ? formats.getByFileType("pdf") : undefined);
  // A format that names no limit counts as 0 bytes, so a file of even 1 byte ends here. A file
  // exactly as large as the limit is still drawn.
  if (!format?.renderBinaryPreview || size > (format.maxBinaryPreviewBytes ?? 0))
    return (
      <EmptyState
        className="m-auto"
        icon={<FileText size={28} strokeWidth={1.5} aria-hidden />}
        title={t("sharedPane.previewUnsupported", "该类型暂不支持预览")}
        description={`${filename} · ${formatFileSize(size)}`}
      />
    );
  return <SharedBytes url={transport.url} fileName={filename} format={format} />;
}

function SharedText({ text, fileName }: { text: string; fileName: string }) {
  // Without the memo each render would hand the drawing a new array, though the text is the same.
  const data = useMemo(() => new TextEncoder().encode(text), [text]);
  return (
    <Waiting>{formats.getByFileType("text")?.renderBinaryPreview?.({ data, ...drawn(fileName) })}</Waiting>
  );
}

interface SharedBytesProps {
  url: string;
  fileName: string;
  format: LocalFilePreviewFormat;
}

function SharedBytes({ url, fileName, format }: SharedBytesProps) {
  const { t } = useTranslation("chat");
  const { data, error, refetch } = useAttachmentBuffer({ url });
  // The query has `retry: false`, so after a failure the button is what asks again.
  if (error)
    return (
      <EmptyState
        className="m-auto"
        title={t("sharedPane.previewFailed", "文件预览失败")}
        action={<Button onClick={() => void refetch()}>{t("sharedPane.retry", "重试")}</Button>}
      />
    );
  if (!data) return <Spinner size={20} late className="m-auto text-muted" />;
  return <Waiting>{format.renderBinaryPreview?.({ data, ...drawn(fileName) })}</Waiting>;
}

const drawn = (fileName: string) => ({ fileName, className: "min-h-0 flex-1" });

/**
 * Covers the wait for the drawing's code, with the same spinner that `SharedBytes` shows while the
 * bytes load.
 */
const Waiting = ({ children }: { children: ReactNode }) => (
  <LateParts fallback={<Spinner size={20} late className="m-auto text-muted" />}>{children}</LateParts>
);
