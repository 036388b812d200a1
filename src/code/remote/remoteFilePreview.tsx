/*
 * Draws one of several states from its props alone: a hint while no file is chosen, else a header
 * with an error, the content or a spinner below it. It loads nothing itself; whoever renders it
 * passes on the result of the request. The content is shown by its kind, as code, as an image or
 * as a note that it can't be previewed.
 */
import { FileSearch } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { RemoteFilePreview as Preview } from "#protocol/api/folderQuery.ts";
import { resolveCodeLanguage } from "#src/files/codeLanguage.ts";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { formatFileSize } from "#src/services/fileSize.ts";
import { CodeFile } from "#src/ui/code.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";

export interface RemoteFilePreviewProps {
  /** The file's name; nothing until the person has chosen one. */
  name: string | undefined;
  preview: Preview | undefined;
  /** Why there is none. */
  error: string | undefined;
}

/** A file on another device, to read. */
export function RemoteFilePreview({ name, preview, error }: RemoteFilePreviewProps) {
  const { t } = useTranslation("space");
  if (name === undefined)
    return (
      <EmptyState
        className="m-auto"
        icon={<FileSearch size={28} strokeWidth={1.5} aria-hidden />}
        description={t("remoteFolder.selectFile", "选择文件以预览")}
      />
    );
  // The error is looked at before the preview: after a failed re-read both can be there, and then
  // the message replaces the content while the header still gives the known size.
  return (
    <>
      <div className="flex h-8 shrink-0 items-center gap-2 border-b border-line px-3">
        <span className="flex shrink-0 text-muted">
          <FileIcon name={name} />
        </span>
        <span title={name} className="min-w-0 truncate">
          {name}
        </span>
        {preview && <span className="shrink-0 text-sm text-muted">{formatFileSize(preview.size)}</span>}
      </div>
      {error !== undefined ? (
        <p role="alert" className="m-auto p-4 text-center text-muted">
          {error}
        </p>
      ) : preview ? (
        <Content name={name} preview={preview} />
      ) : (
        <Spinner late size={20} className="m-auto text-muted" />
      )}
    </>
  );
}

function Content({ name, preview }: { name: string; preview: Preview }) {
  const { t } = useTranslation("space");
  const { kind, content, mime = "image/png", size, truncated } = preview;
  // Doesn't ask whether there is content, so an empty text file shows as an empty file and not as
  // an unsupported one.
  if (kind === "text")
    return (
      <>
        {truncated && (
          <p className="shrink-0 border-b border-line px-3 py-1.5 text-sm text-muted">
            {t("remoteFolder.truncatedText", "文件较大，仅显示开头部分（只读）")}
          </p>
        )}
        <div className="min-h-0 flex-1">
          <CodeFile wrap numbers={false} text={content} language={resolveCodeLanguage(name)} />
        </div>
      </>
    );
  // Without content there is nothing to put into the data URL, so such an image goes on to the
  // note below.
  if (kind === "image" && content)
    return (
      <div className="flex min-h-0 flex-1 p-4">
        <img src={`data:${mime};base64,${content}`} alt={name} className="m-auto max-h-full max-w-full" />
      </div>
    );
  // Left are other kinds and images without content; truncated decides whether size or kind is
  // given as the reason.
  return (
    <EmptyState
      className="m-auto"
      title={
        truncated
          ? t("remoteFolder.tooLarge", "文件过大，暂不支持远程预览")
          : t("remoteFolder.unsupportedKind", "该类型暂不支持远程预览")
      }
      description={formatFileSize(size)}
    />
  );
}
