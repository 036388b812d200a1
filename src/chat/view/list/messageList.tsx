import { useVirtualizer } from "@tanstack/react-virtual";
import { ArrowDown } from "lucide-react";
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { cx } from "#src/ui/className.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { AssistantTurn } from "../bubbles/assistantTurn.tsx";
import { NoticeRow } from "../bubbles/noticeRow.tsx";
import { UserMessageBubble } from "../bubbles/userMessage.tsx";
import { END_PX, LOAD_MORE_PX, OVERSCAN_ROWS, ROW_PX } from "../constants.ts";
import type { MessageViewProps } from "../messageView.tsx";
import { buildMessageRows, type MessageRow } from "./rows.ts";

const NO_MESSAGES: readonly ChatMessage[] = [];

export function MessageList({
  sessionId,
  tabScopeKey = null,
  onLoadMore,
  empty,
  className,
}: MessageViewProps) {
  const { t } = useTranslation("chat");
  const messages = useChatStore((state) => state.messagesBySessionId[sessionId] ?? NO_MESSAGES);
  const hasMore = useChatStore((state) => state.hasMoreBySessionId[sessionId] === true);
  const isLoadingMore = useChatStore((state) => state.isLoadingMoreBySessionId[sessionId] === true);
  const isBusy = useSessionBusy(sessionId);
  const [buildRows] = useState(rowBuilder);
  const rows = useMemo(() => buildRows(messages), [buildRows, messages]);
  const box = useRef<HTMLDivElement>(null);
  const [isAtEnd, setAtEnd] = useState(true);

  // oxlint-disable-next-line react/incompatible-library -- the compiler leaves this component as it is
  const list = useVirtualizer({
    count: rows.length,
    getScrollElement: () => box.current,
    getItemKey: (index) => rows[index]!.key,
    estimateSize: (index) => ROW_PX[rows[index]!.kind],
    overscan: OVERSCAN_ROWS,
    initialOffset: Number.MAX_SAFE_INTEGER,
    anchorTo: "end",
    followOnAppend: true,
    scrollEndThreshold: END_PX,
  });

  const toEnd = () => {
    const scroller = box.current;
    if (scroller) scroller.scrollTop = scroller.scrollHeight;
  };
  const newest = messages.at(-1);
  const ownNewest = newest?.role === "user" && newest.sendStatus ? newest.id : undefined;
  useLayoutEffect(() => {
    if (ownNewest) toEnd();
  }, [ownNewest]);

  const watchScroll = () => {
    const scroller = box.current!;
    setAtEnd(scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop <= END_PX);
    if (scroller.scrollTop < LOAD_MORE_PX && hasMore && !isLoadingMore) onLoadMore?.();
  };
  useEffect(() => {
    // a first page that doesn't fill the window can't be scrolled
    if (box.current && box.current.scrollTop < LOAD_MORE_PX && hasMore && !isLoadingMore) onLoadMore?.();
  }, [hasMore, isLoadingMore, onLoadMore, rows]);

  if (rows.length === 0 && !isBusy) return empty ?? null;
  const drawn = list.getVirtualItems();
  return (
    <div className={cx("relative flex min-h-0 flex-1 flex-col", className)}>
      <div ref={box} onScroll={watchScroll} className="min-h-0 flex-1 overflow-y-auto [overflow-anchor:none]">
        <div
          className="mx-auto w-full max-w-190 px-5 py-4"
          style={{ paddingTop: 16 + (drawn[0]?.start ?? 0) }}
        >
          {drawn.map(({ index, key }) => (
            <div
              key={key}
              ref={list.measureElement}
              data-index={index}
              data-message-enter-key={key}
              className="pb-3"
            >
              <Row
                row={rows[index]!}
                sessionId={sessionId}
                tabScopeKey={tabScopeKey}
                isLast={index === rows.length - 1}
              />
            </div>
          ))}
          <div style={{ height: list.getTotalSize() - (drawn.at(-1)?.end ?? 0) }} />
        </div>
      </div>
      {isLoadingMore && <Spinner className="absolute top-2 left-1/2 -translate-x-1/2" />}
      {!isAtEnd && (
        <IconButton
          label={t("messageList.toLatest", "回到最新消息")}
          variant="secondary"
          className="absolute bottom-3 left-1/2 size-8 -translate-x-1/2 rounded-full bg-raised shadow-floating"
          onClick={toEnd}
        >
          <ArrowDown size={16} />
        </IconButton>
      )}
    </div>
  );
}

/** Remembers its rows, so that the next ones take over what hasn't changed. */
function rowBuilder() {
  let rows: readonly MessageRow[] = [];
  return (messages: readonly ChatMessage[]) => (rows = buildMessageRows(messages, rows));
}

interface RowProps {
  row: MessageRow;
  sessionId: string;
  tabScopeKey: string | null;
  isLast: boolean;
}

function Row({ row, ...rest }: RowProps) {
  if (row.kind === "person") return <UserMessageBubble message={row.message} {...rest} />;
  if (row.kind === "notice") return <NoticeRow message={row.message} />;
  return <AssistantTurn messages={row.messages} {...rest} />;
}
