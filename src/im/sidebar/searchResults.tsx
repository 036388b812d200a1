import { useInfiniteQuery } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useShallow } from "zustand/react/shallow";
import { IM, type MessageSearchPage } from "#protocol/api/im.ts";
import { plainWords } from "#protocol/plainWords.ts";
import { buildHighlightedSnippet, hasAll, termsOf } from "#protocol/search/terms.ts";
import { useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { apiService } from "#src/services/api.ts";
import { Button } from "#src/ui/button.tsx";
import { HighlightedText } from "#src/ui/highlightedText.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import { SidebarNote } from "#src/ui/sidebarRow.tsx";
import { jumpToMessage } from "../actions/jump.ts";
import { IMTime } from "../list/time.tsx";
import type { IMConversation } from "../model/conversations.ts";
import type { IMMessage } from "../model/messages.ts";
import { useConversationName } from "../useConversations.ts";
import { useIMStore } from "../useIMStore.ts";
import { ConversationRow } from "./conversationRow.tsx";

interface SearchResultsProps {
  organizationId: string;
  words: string;
}

/** Conversations by their names, then what was said in any of them. */
export function SearchResults({ organizationId, words }: SearchResultsProps) {
  const { t } = useTranslation("kivchat");
  const named = useNamed(organizationId, words);
  const search = useSearch(organizationId, words);
  const hits = search.data?.pages.flatMap(({ conversations }) => conversations) ?? [];
  const isEmpty = search.isSuccess && named.length + hits.length === 0;
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the arrows lead from one hit to the next
    <div
      onKeyDown={(event) => moveFocusByArrows(event, "[data-row]")}
      className="-mx-2 min-h-0 flex-1 overflow-y-auto px-2 pb-2"
    >
      {named.map((conversation) => (
        <ConversationRow key={conversation.id} conversation={conversation} />
      ))}
      {hits.map((hit) => (
        <ConversationHits key={hit.conversation.id} {...hit} organizationId={organizationId} words={words} />
      ))}
      {isEmpty && <SidebarNote>{t("searchNoResults", "没有匹配的消息")}</SidebarNote>}
      {search.isError && (
        <LoadFailure
          title={t("searchError", "搜索失败，请稍后重试")}
          onRetry={search.refetch}
          isRetrying={search.isFetching}
        />
      )}
      {search.isPending && <Spinner late label={t("loading", "加载中…")} className="m-2" />}
      {search.hasNextPage && (
        <MoreButton
          label={t("searchShowMoreGroups", "查看更多会话")}
          isLoading={search.isFetchingNextPage}
          onMore={() => void search.fetchNextPage()}
        />
      )}
    </div>
  );
}

const useSearch = (organizationId: string, words: string, conversationId?: string, enabled = true) =>
  useInfiniteQuery({
    queryKey: ["im-search", organizationId, words, conversationId],
    queryFn: ({ pageParam }) =>
      apiService.call(IM.SEARCH, {
        query: {
          organization_id: organizationId,
          q: words,
          conversation_id: conversationId,
          cursor: pageParam || undefined,
        },
      }),
    initialPageParam: "",
    getNextPageParam: ({ cursor }) => cursor || undefined,
    enabled,
    gcTime: 60_000,
  });

/** How many conversations show that bear the words in their names. */
const MOST_NAMED = 5;

function useNamed(organizationId: string, words: string): readonly IMConversation[] {
  const profiles = useUserProfileCache((state) => state.profiles);
  return useIMStore(
    useShallow(({ conversations }) => {
      const wanted = words.toLowerCase();
      const nameOf = ({ name, dm_peer_user_id: peer }: IMConversation) =>
        name || (peer && `${profiles[peer]?.nickname ?? ""} ${profiles[peer]?.username ?? ""}`) || "";
      return conversations
        .filter((one) => one.organization_id === organizationId && nameOf(one).toLowerCase().includes(wanted))
        .slice(0, MOST_NAMED);
    }),
  );
}

type Hits = MessageSearchPage["conversations"][number];

/** The newest hits of a conversation; the others come at a press. */
function ConversationHits({
  conversation,
  messages,
  match_count: count,
  organizationId,
  words,
}: Hits & SearchResultsProps) {
  const { t } = useTranslation("kivchat");
  const name = useConversationName(conversation);
  const [isWhole, setWhole] = useState(false);
  const rest = useSearch(organizationId, words, conversation.id, isWhole);
  const found = rest.data?.pages.flatMap(({ conversations }) => conversations[0]?.messages ?? []);
  const shown = found && found.length > 0 ? found : messages;
  return (
    <section aria-label={name}>
      <h2 className="flex items-baseline gap-2 px-2 pt-3 pb-1 text-xs text-muted">
        <span className="min-w-0 flex-1 truncate font-semibold">{name}</span>
        {t("searchMatchCount", "{{count}} 条匹配", { count })}
      </h2>
      {shown.map((message) => (
        <Hit key={message.id} message={message} words={words} />
      ))}
      {count > shown.length && (!isWhole || rest.hasNextPage || rest.isFetching) && (
        <MoreButton
          label={t("searchShowMoreInGroup", "查看更多结果（剩余 {{count}} 条）", {
            count: count - shown.length,
          })}
          isLoading={rest.isFetching}
          onMore={() => (isWhole ? void rest.fetchNextPage() : setWhole(true))}
        />
      )}
    </section>
  );
}

function MoreButton({ label, isLoading, onMore }: { label: string; isLoading: boolean; onMore: () => void }) {
  return (
    <Button size="small" variant="quiet" loading={isLoading} onClick={onMore}>
      {label}
    </Button>
  );
}

function Hit({ message, words }: { message: IMMessage; words: string }) {
  const { metadata } = message;
  const name = typeof metadata.card?.["name"] === "string" ? metadata.card["name"] : metadata.file_name;
  return (
    <button
      type="button"
      data-row={message.id}
      onClick={() => void jumpToMessage(message.conversation_id, message.id)}
      className="w-full rounded-control px-2 py-1 text-left -outline-offset-2 hover:bg-hover"
    >
      <span className="flex items-baseline gap-2">
        <span className="min-w-0 flex-1 truncate">{message.sender_name}</span>
        <IMTime iso={message.created_at} format="conversation" />
      </span>
      <span className="line-clamp-2 text-sm text-muted [overflow-wrap:anywhere]">
        <HighlightedText
          html={buildHighlightedSnippet(foundIn([plainWords(message.content), name ?? ""], words), words)}
        />
      </span>
    </button>
  );
}

/** What somebody has looked for may stand in the name of a file that came with other words. */
function foundIn(texts: readonly string[], words: string): string {
  const terms = termsOf(words);
  const found = texts.find((text) => terms.some((term) => hasAll(text, [term])));
  return found ?? texts.find(Boolean) ?? "";
}
