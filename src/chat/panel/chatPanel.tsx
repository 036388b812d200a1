/*
 * Shows a space's current conversation, or a centred start page while it has none. The chat store
 * says which conversation that is, and from it comes the scope key under which composer, drop
 * zone, suggestions and context sync find what belongs together. Hooks run first for both cases,
 * then one of two layouts is returned around the same composer element. An effect keeps the main
 * stream attached for as long as a conversation is open.
 */
import { type ReactNode, useCallback, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { Composer } from "#src/chat/composer/composer.tsx";
import { StarterSuggestionBar } from "#src/chat/composer/starterSuggestionBar.tsx";
import { ComposerDropZone } from "#src/chat/composer/dropZone.tsx";
import { attachMainStream } from "#src/chat/runtime/sessionStreams.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { ImportedHistory } from "#src/chat/sessions/importedHistory.tsx";
import { loadMoreMessages } from "#src/chat/sessions/messageLoading.ts";
import { MessagesPending } from "#src/chat/sessions/messagesPending.tsx";
import { ChatSessionHeaderBar } from "#src/chat/sessions/chatSessionHeaderBar.tsx";
import { MessageView } from "#src/chat/view/messageView.tsx";
import { WayBack } from "#src/chat/view/wayBack.tsx";
import { WaitingForPerson } from "#src/chat/view/waitingForPerson.tsx";
import { conversationScopeKey, draftScopeKey } from "#src/shell/conversationScopes.ts";
import { WorkingDirUnreachableBanner } from "#src/spaces/workingDirUnreachableBanner.tsx";
import { CapabilityBannerHost } from "./notices/capabilityBannerHost.tsx";
import { ExecutionRecoveryBanner } from "./notices/executionRecoveryBanner.tsx";
import { HandedOverNotice } from "./notices/handedOverNotice.tsx";
import { useContextSync } from "./useContextSync.ts";

export interface ChatPanelProps {
  /** The space whose conversation, or new task, the panel shows. */
  spaceId: string;
  /**
   * Handed to the composer alone; the other parts work from the space or the conversation.
   */
  organizationId: string;
  /** What stands in the line above the conversation. */
  headerActions?: ReactNode;
}

/** One conversation with an agent, or the beginning of one. */
export function ChatPanel({ spaceId, organizationId, headerActions }: ChatPanelProps) {
  const { t } = useTranslation("chat");
  // Null means that the space shows a new task, which decides the layout below.
  const sessionId = useChatStore((state) => state.currentSessionIdBySpaceId[spaceId] ?? null);
  const draftKey = useChatStore((state) => state.draftSessionBySpaceId[spaceId]?.draftScopeKey);
  // An open conversation comes first, then the key its draft was given, and last a key made from
  // the space, so there is a scope before any draft exists.
  const scopeKey = sessionId ? conversationScopeKey(sessionId) : (draftKey ?? draftScopeKey(spaceId));
  // What attachMainStream returns becomes the effect's cleanup, which React runs before attaching
  // to the next conversation and on unmounting.
  useEffect(() => (sessionId ? attachMainStream(sessionId) : undefined), [sessionId]);
  useContextSync(sessionId, spaceId, scopeKey);
  // Keeps its identity until the conversation changes, so MessageView isn't handed a new callback
  // on each render.
  const loadMore = useCallback(() => {
    if (sessionId) void loadMoreMessages(sessionId);
  }, [sessionId]);

  const place = { scopeKey, sessionId, spaceId };
  const composer = <Composer {...place} organizationId={organizationId} />;
  // Has to stay below the hooks, since React needs them in the same order whether or not there is
  // a conversation.
  if (!sessionId)
    return (
      <ComposerDropZone {...place}>
        <header className="flex h-10 shrink-0 items-center pr-2 pl-5">
          <h1 className="min-w-0 flex-1 truncate text-lg font-semibold">{t("panel.newChat", "新任务")}</h1>
          {headerActions}
        </header>
        <div className="flex min-h-0 flex-1 overflow-y-auto px-5">
          <div className="@container/column m-auto flex w-full max-w-160 flex-col gap-3 pt-4 pb-20">
            <h2 className="mb-3 text-center text-2xl font-semibold text-balance">
              {t("panel.greeting", "有什么可以交给我？")}
            </h2>
            <WorkingDirUnreachableBanner spaceId={spaceId} />
            <ExecutionRecoveryBanner spaceId={spaceId} />
            {composer}
            <StarterSuggestionBar scopeKey={scopeKey} spaceId={spaceId} />
          </div>
        </div>
      </ComposerDropZone>
    );
  // Keys with the conversation's id give these parts fresh state when another one opens. The
  // prefixes "imported:" and "back:" are needed because siblings may not share a key. MessageView
  // and the composer have none and stay mounted from one conversation to the next.
  return (
    <ComposerDropZone {...place}>
      <ChatSessionHeaderBar key={sessionId} sessionId={sessionId} actions={headerActions} />
      <ImportedHistory key={`imported:${sessionId}`} sessionId={sessionId} />
      <MessageView
        sessionId={sessionId}
        tabScopeKey={scopeKey}
        onLoadMore={loadMore}
        empty={<MessagesPending sessionId={sessionId} />}
      />
      {/* where all of it is too high, a card that waits for an answer gives way: the composer stays in sight */}
      <div className="@container/column mx-auto flex min-h-0 w-full max-w-190 flex-col gap-2 px-5 pb-2">
        <WorkingDirUnreachableBanner spaceId={spaceId} />
        <ExecutionRecoveryBanner spaceId={spaceId} />
        <HandedOverNotice sessionId={sessionId} />
        <CapabilityBannerHost sessionId={sessionId} />
        <WaitingForPerson key={sessionId} sessionId={sessionId} />
        <WayBack key={`back:${sessionId}`} sessionId={sessionId} />
        {composer}
      </div>
    </ComposerDropZone>
  );
}
