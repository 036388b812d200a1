/*
 * Fetches a file's bytes and hands them to whatever draws them, with a notice or a spinner in
 * place of the sheet until that can happen. A size known to be above the limit stops the fetch
 * before it starts. After that an error, missing bytes and a failure while drawing are each
 * answered in turn, so the drawing function only ever gets bytes that have arrived.
 */
import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { formatFileSize } from "#src/services/fileSize.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useAttachmentBuffer } from "../useAttachmentBuffer.ts";
import type { LightboxResource } from "../useResourceLightboxStore.ts";
import { LightboxNotice } from "./notice.tsx";

export interface LightboxBytesFrameProps {
  item: LightboxResource;
  /** What is larger isn't fetched. */
  maxBytes?: number | undefined;
  /** How many bytes are enough, however large the file is. */
  beginning?: number;
  children: (data: Uint8Array<ArrayBuffer>) => ReactNode;
}

/** A sheet for what is drawn from a file's content. */
export function LightboxBytesFrame({ item, maxBytes, beginning, children }: LightboxBytesFrameProps) {
  const { t } = useTranslation("chat");
  // An unknown size counts as small enough, so such a file is fetched. One of exactly the limit is
  // too.
  const isTooLarge = maxBytes !== undefined && item.size !== undefined && item.size > maxBytes;
  const { url, fileId } = item;
  // The hook has to run in every render, so a file that is too large is held back by the flag and
  // not by an early return.
  const { data, error } = useAttachmentBuffer(
    { url, fileId, maxBytes: beginning },
    { isWanted: !isTooLarge },
  );
  const notice = (title: string, description?: string) => (
    <LightboxNotice icon={<TriangleAlert />} title={title} description={description} item={item} />
  );
  if (isTooLarge)
    return notice(
      t("preview.fileTooLarge", "文件过大，无法在 App 内预览"),
      t("preview.fileTooLargeDetail", "文件大小 {{size}}，预览上限 {{limit}}", {
        size: formatFileSize(item.size!),
        limit: formatFileSize(maxBytes),
      }),
    );
  if (error) return notice(t("preview.fetchFailed", "资源下载失败"));
  if (!data) return <Spinner size={24} late />;
  return (
    <ErrorBoundary resetKeys={[data]} fallback={notice(t("preview.officeRenderFailed", "预览渲染失败"))}>
      <div className="flex h-[90%] w-[min(1100px,100%)] flex-col overflow-hidden rounded-card bg-surface text-foreground">
        <LateParts fallback={<Spinner size={24} late className="m-auto" />}>{children(data)}</LateParts>
      </div>
    </ErrorBoundary>
  );
}
