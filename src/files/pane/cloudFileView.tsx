import { FileText } from "lucide-react";
import { type ReactNode, useMemo } from "react";
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { DownloadButton } from "../downloadButton.tsx";
import { downloadUrlWithToasts } from "../downloadFile.ts";
import { MediaView, type MediaKind } from "../formats/mediaView.tsx";
import { type ReadText, readText, TEXT_BYTES_TO_READ } from "../formats/readText.ts";
import { displayAddressOf } from "../lightbox/displayAddress.ts";
import { Unreadable } from "../unreadable.tsx";
import { useAttachmentBuffer } from "../useAttachmentBuffer.ts";
import { type CloudFile, type OssFileDetail, isTextPreviewFormat } from "./cloudFile.ts";

export interface CloudFileViewProps {
  file: CloudFile;
  drawText: (read: ReadText) => ReactNode;
}

/** An uploaded file, or why it doesn't show. */
export function CloudFileView({ file, drawText }: CloudFileViewProps) {
  const { t } = useTranslation("chat");
  const { detail, format, previewBlockReason } = file;
  if (previewBlockReason === "unsafe_mime")
    return (
      <FileCard
        detail={detail}
        message={t("card.openFile.unsupportedRemotePreview", "不支持预览此类型的文件。")}
      />
    );
  if (previewBlockReason)
    return (
      <FileCard
        detail={detail}
        message={t("card.openFile.previewTooLarge", "文件超过预览上限，请下载后查看。")}
      />
    );
  const kind = mediaKindOf(file);
  if (kind) return <MediaView kind={kind} address={displayAddressOf(detail)} name={detail.fileName} />;
  if (format?.renderBinaryPreview && !isTextPreviewFormat(format)) return <OssBinaryPreview file={file} />;
  return <CloudText detail={detail} draw={drawText} />;
}

function mediaKindOf({ detail, format }: CloudFile): MediaKind | undefined {
  const kinds = ["image", "video", "audio"] as const;
  return kinds.find((kind) => (format ? format.fileType === kind : detail.mimeType.startsWith(`${kind}/`)));
}

function OssBinaryPreview({ file: { detail, format } }: { file: CloudFile }) {
  const { data, error, refetch } = useAttachmentBuffer(detail);
  const failed = (
    <div data-testid="oss-binary-preview-error" className="m-auto">
      <Unreadable source={detail} name={detail.fileName} onRetry={() => void refetch()} />
    </div>
  );
  if (error) return failed;
  if (!data) return <Spinner size={20} late className="m-auto text-muted" />;
  return (
    <ErrorBoundary fallback={failed} resetKeys={[data]}>
      <LateParts fallback={<Spinner size={20} late className="m-auto text-muted" />}>
        {format?.renderBinaryPreview?.({ data, fileName: detail.fileName, className: "min-h-0 flex-1" })}
      </LateParts>
    </ErrorBoundary>
  );
}

/** A stored text, or a file with an unknown name: it may be one. */
function CloudText({ detail, draw }: { detail: OssFileDetail; draw: CloudFileViewProps["drawText"] }) {
  const { data, error, refetch } = useAttachmentBuffer({ ...detail, maxBytes: TEXT_BYTES_TO_READ });
  const read = useMemo(() => data && readText(data), [data]);
  if (error)
    return (
      <Unreadable
        source={detail}
        name={detail.fileName}
        description={failureText(error, "")}
        onRetry={() => void refetch()}
      />
    );
  if (!data) return <Spinner size={20} late className="m-auto text-muted" />;
  return read ? draw(read) : <Unreadable kind="binary" source={detail} name={detail.fileName} />;
}

function FileCard({ detail, message }: { detail: OssFileDetail; message: string }) {
  const { t } = useTranslation("chat");
  const { fileName, fileSize } = detail;
  return (
    <EmptyState
      className="m-auto"
      icon={<FileText size={28} strokeWidth={1.5} aria-hidden />}
      title={fileName}
      description={`${formatFileSize(fileSize)} · ${message}`}
      action={
        <DownloadButton download={() => downloadUrlWithToasts(detail, fileName)}>
          {t("card.openFile.openOrDownload", "打开 / 下载")}
        </DownloadButton>
      }
    />
  );
}
