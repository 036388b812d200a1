/*
 * Shows the preview of one file of a shared task, with a header to fetch it again. The share entry
 * from useShare decides whether the file may be asked for at all; the query then fetches it, and a
 * refusal leads back to the share, which is read again. The body shows one state at a time:
 * denied, failed, loaded or waiting.
 */
import { useQuery } from "@tanstack/react-query";
import { RefreshCw } from "lucide-react";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { SHARED_TASK } from "#protocol/api/sessionShare.ts";
import { loadSessionShare } from "#src/chat/runtime/sessionShares.ts";
import { SharedFilePreviewBody } from "#src/files/sharedFilePreviewBody.tsx";
import { ApiError, apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useShare } from "./useShare.ts";

interface SharedSessionFilePreviewPaneProps {
  sessionId: string;
  shareId: string;
  path: string;
}

/** A file that a shared task has made, from the computer of its owner. */
export default function SharedSessionFilePreviewPane({
  sessionId,
  shareId,
  path,
}: SharedSessionFilePreviewPaneProps) {
  const { t } = useTranslation("chat");
  const entry = useShare(shareId);
  // While the share is still unread there is no entry, so this is false and the file is asked for
  // without waiting for it.
  const isDenied = entry?.accessDenied === true || entry?.detail?.status === "revoked";
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: ["shared-file", sessionId, shareId, path],
    queryFn: () => apiService.call(SHARED_TASK.FILE(sessionId), { query: { share_id: shareId, path } }),
    enabled: !isDenied,
    retry: false,
    // its address runs out
    gcTime: 0,
  });
  // The fresh share lands in the entry that useShare reads. If it turns out revoked or denied,
  // isDenied stops the query and replaces the error; otherwise the failure stays with its retry
  // button.
  useEffect(() => {
    // a file may have gone while its task is still shared: the share itself says so
    if (error instanceof ApiError && (error.status === 403 || error.status === 404))
      void loadSessionShare(shareId);
  }, [error, shareId]);
  // Denial is tested first, so it also hides a preview that was already fetched. The refresh
  // button is disabled by hand because refetch() runs even when the query's enabled is false.
  return (
    <div data-testid="shared-session-file-preview-pane" className="flex min-h-0 flex-1 flex-col">
      <header className="flex h-10 shrink-0 items-center gap-2 border-b border-line pr-2 pl-4">
        <span className="min-w-0 flex-1 truncate text-muted" title={path}>
          {path}
        </span>
        <IconButton
          label={t("sharedPane.refresh", "刷新")}
          disabled={isDenied}
          loading={isFetching}
          onClick={() => void refetch()}
        >
          <RefreshCw size={14} />
        </IconButton>
      </header>
      {isDenied ? (
        <EmptyState className="m-auto" title={t("sharedPane.deniedEmpty", "共享已停止或无权查看")} />
      ) : error ? (
        <EmptyState
          className="m-auto"
          title={failureText(error, t("sharedPane.previewFailed", "文件预览失败"))}
          action={<Button onClick={() => void refetch()}>{t("sharedPane.retry", "重试")}</Button>}
        />
      ) : data ? (
        <SharedFilePreviewBody preview={data} />
      ) : (
        <Spinner size={20} late className="m-auto text-muted" />
      )}
    </div>
  );
}
