/*
 * Shows the organization's conversations as a virtual list and fetches older ones as they are
 * needed. The rows come from useConversations, already narrowed by the chosen labels, while the
 * store holds the paging cursor, the loading state and the load error. Older pages are asked for
 * in two ways: by scrolling near the end, and by an effect when too few rows are left to scroll.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { SidebarNote } from "#src/ui/sidebarRow.tsx";
import { message } from "#src/ui/toast.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";
import { useConversations } from "../useConversations.ts";
import { useIMStore } from "../useIMStore.ts";
import { CONVERSATION_ROW_PX, ConversationRow } from "./conversationRow.tsx";
import { useRowKeys } from "./rowKeys.ts";

/** How many rows before the end the next ones are asked for. */
const AHEAD = 20;

export function IMConversationList({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation("kivchat");
  const conversations = useConversations();
  const isLoading = useIMStore((state) => state.isLoadingConversations);
  // The entry under the organization's id is the cursor for older conversations; a falsy one means
  // there are none left. Whether the key exists at all is a separate question, which hasLoaded
  // answers.
  const hasMore = useIMStore((state) => Boolean(state.olderConversations[organizationId]));
  const openId = useIMStore((state) => state.currentConversationId);
  // The ids must be in the order of the rows; the row whose id equals the returned stopId becomes
  // the stop for the tab key.
  const keys = useRowKeys(
    conversations.map(({ id }) => id),
    openId,
  );
  const loadMore = () =>
    void useIMStore
      .getState()
      .loadMoreConversations(organizationId)
      // the next scroll asks again
      .catch(() => undefined);
  const hasLoaded = useIMStore((state) => organizationId in state.olderConversations);
  const hasFailed = useIMStore((state) => state.loadError === "loadConversationsFailed");
  // Limited to lists that have loaded, since the toast dismisses the error in the store, and the
  // LoadFailure below depends on that error staying.
  useLoadErrorToast(hasFailed && hasLoaded);
  // those with the chosen labels may lie far back
  useEffect(() => {
    // Without a dependency list this runs after each render, so a page that adds too few matching
    // rows leads on to the next, until 20 are there or nothing older is left.
    if (hasMore && conversations.length < AHEAD) loadMore();
  });
  if (!hasLoaded && hasFailed)
    return (
      <LoadFailure
        title={t("loadConversationsFailed", "加载会话失败，请稍后重试")}
        onRetry={() => useIMStore.getState().loadConversations(organizationId)}
      />
    );
  // An empty list isn't final while older pages remain, as a match may still turn up; the spinner
  // stays until the search is over.
  if (conversations.length === 0)
    return isLoading || !hasLoaded || hasMore ? (
      <Spinner late label={t("loading", "加载中…")} className="m-auto" />
    ) : (
      <Nothing />
    );
  return (
    <VirtualList
      aria-label={t("recentConversations", "最近会话")}
      items={conversations}
      keyOf={({ id }) => id}
      rowHeight={CONVERSATION_ROW_PX}
      {...keys.list}
      onSight={(first, last) => {
        keys.onSight(first, last);
        // With 100 rows the next page is asked for once the last row in sight has index 80.
        if (hasMore && last >= conversations.length - AHEAD) loadMore();
      }}
      className="-mx-2 flex-1 px-2 pb-2"
    >
      {(conversation) => (
        <ConversationRow conversation={conversation} isStop={conversation.id === keys.stopId} />
      )}
    </VirtualList>
  );
}

function Nothing() {
  const { t } = useTranslation("kivchat");
  const isFiltered = useIMStore((state) => state.activeLabelFilters.length > 0);
  // An empty list under a label filter gets a way to clear the filter, as conversations may be
  // hidden by it.
  if (!isFiltered) return <SidebarNote>{t("noConversations", "暂无会话")}</SidebarNote>;
  return (
    <SidebarNote>
      {t("noMatchingConversations", "没有匹配的会话")}{" "}
      <Button variant="link" onClick={() => useIMStore.getState().setLabelFilters([])}>
        {t("labelFilterAll", "全部")}
      </Button>
    </SidebarNote>
  );
}

/** Tells that the list couldn't be loaded: what was there before still shows, and may be old. */
function useLoadErrorToast(hasFailed: boolean): void {
  const { t } = useTranslation("kivchat");
  useEffect(() => {
    if (!hasFailed) return;
    message.error({ key: "kivchat-load-error", content: t("loadConversationsFailed") });
    // hasFailed has to become false again before another failure can run this effect and be told.
    useIMStore.getState().dismissLoadError();
  }, [hasFailed, t]);
}
