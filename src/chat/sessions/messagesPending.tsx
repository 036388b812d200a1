/*
 * Shows how far the loading of a session's messages has come: an empty filler once they are there,
 * a notice with a retry button after a failure, otherwise a skeleton. loadSessionMessages drives
 * both stores that it watches, so it keeps no state of its own.
 */
import { useTranslation } from "react-i18next";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Skeleton } from "#src/ui/skeleton.tsx";
import { loadSessionMessages, useMessageLoadStore } from "./messageLoading.ts";

/** Stands in a conversation's place until its messages are there. */
export function MessagesPending({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("chat");
  // An empty list counts as loaded; only a missing entry doesn't.
  const isLoaded = useChatStore((state) => Boolean(state.messagesBySessionId[sessionId]));
  const hasFailed = useMessageLoadStore((state) => state.failedSessionIds.includes(sessionId));
  // one that is gone leaves the window, and this with it
  const retry = () => void loadSessionMessages(sessionId).catch(() => undefined);
  if (isLoaded) return <div className="flex-1" />;
  // A retry clears the failure mark first, which brings the skeleton back while it runs.
  if (hasFailed)
    return (
      <EmptyState
        className="flex-1 justify-center"
        title={t("messageList.loadFailed", "消息没有加载出来")}
        description={t("messageList.loadFailedHint", "请检查网络后重试")}
        action={<Button onClick={retry}>{t("messageList.retryLoad", "重试")}</Button>}
      />
    );
  return (
    <div aria-busy className="mx-auto flex w-full max-w-190 flex-1 flex-col gap-3 px-5 py-4">
      <Skeleton width="45%" height={32} className="self-end" />
      <Skeleton width="90%" />
      <Skeleton width="75%" />
      <Skeleton width="82%" />
    </div>
  );
}
