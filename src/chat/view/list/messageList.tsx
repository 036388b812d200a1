/*
 * Turns the stored messages of a session into rows and draws them, either in a scroller of its own
 * that holds only the rows near the view, or whole inside of another scroller. The viewport
 * controller lives outside React's state: it arranges rows during drawing, hears afterwards what
 * was drawn, and asks for a redraw when its own state changes. Older messages come in through
 * loadMore, called on scrolling and after new rows. Search, jumps and the turn rail all find a row
 * by message id and hand its key to the viewport. Row objects are reused between builds, on which
 * the memo of each row relies.
 */
import { ArrowDown } from "lucide-react";
import {
  memo,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
  useState,
} from "react";
import { useTranslation } from "react-i18next";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { cx } from "#src/ui/className.ts";
import { CopyButton } from "#src/ui/copy.tsx";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { printable } from "#src/ui/print.ts";
import { Spinner } from "#src/ui/progress.tsx";
import {
  createViewportController,
  createWayToStart,
  type ReadingPlace,
  type ViewportController,
} from "#src/ui/reading.ts";
import { AssistantTurn, AwaitedTurn } from "../bubbles/assistantTurn.tsx";
import { ReportRow } from "../bubbles/reportRow.tsx";
import { SystemNoticeRow } from "../bubbles/systemNoticeRow.tsx";
import { UserMessageBubble } from "../bubbles/userMessage.tsx";
import { LOAD_MORE_PX, ROW_PX } from "../constants.ts";
import { messageKey, openKept } from "../kept.ts";
import type { MessageViewProps } from "../messageView.tsx";
import { Announcement } from "./announcement.tsx";
import { buildMessageRows, isContinued, type MessageRow } from "./rows.ts";
import { markTerms } from "./search/markHits.ts";
import { SearchBar } from "./search/searchBar.tsx";
import { useSearchKey } from "./search/useSearchKey.tsx";
import { TurnNavigatorRail, turnsIn } from "./turnNavigatorRail.tsx";

/**
 * One shared array, because the store's selector must give the same reference for the same state;
 * a new [] each time would count as a change and draw without end.
 */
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
  // The initializer gives each list a builder of its own, so the rows remembered for one session
  // never mix with those of another list.
  const [buildRows] = useState(rowBuilder);
  const rows = useMemo(() => buildRows(messages), [buildRows, messages]);
  const box = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  // Kept stable, since React detaches and attaches a ref again whenever its function changes.
  const takeContent = useCallback((element: HTMLDivElement | null) => {
    content.current = element;
    return printable(element);
  }, []);
  // The count is never read; raising it is only a way to draw again after the viewport has changed
  // outside React.
  const [, redraw] = useReducer((drawings: number) => drawings + 1, 0);
  // Runs once, so the name under which the place is remembered stays that of the session the list
  // was mounted with. A remembered place is where reading begins; without one the controller gets
  // undefined.
  const [viewport] = useState(() => {
    const name = `conversation-place:${sessionId}`;
    const start = readFromWindow(name) as ReadingPlace | null | undefined;
    return createViewportController<MessageRow>(
      ({ kind }) => ROW_PX[kind],
      redraw,
      start ?? undefined,
      (place) => keepInWindow(name, place ?? null),
    );
  });
  // The rows for which filling has been tried already. Setting it to undefined asks the effect
  // below to try again with the same rows.
  const filledWith = useRef<readonly MessageRow[]>(undefined);
  const [isSearching, setSearching] = useState(false);
  const searchField = useRef<HTMLInputElement>(null);
  // a notice shows other words than it holds
  const said = useMemo(() => rows.flatMap((row) => (row.kind === "notice" ? [] : messagesOf(row))), [rows]);
  // On the first press the field doesn't exist yet and select is skipped; a press while the bar is
  // open marks what stands in it, ready to be typed over.
  useSearchKey(box, () => {
    searchField.current?.select();
    // the words may stand in what hasn't been loaded yet
    filledWith.current = undefined;
    setSearching(true);
  });
  const [wayToStart] = useState(() => createWayToStart(viewport));
  // Gives the slice to draw and the heights of the two spacers that stand in for the rows above
  // and below it, so that the scrollbar fits the whole conversation.
  const drawn = viewport.arrange(rows);

  const turns = useMemo(() => turnsIn(rows), [rows]);
  const isEmpty = rows.length === 0;
  // An empty list may have no box at all, so this waits for the first rows and runs again when
  // isEmpty changes; only then are both refs sure to be filled.
  useLayoutEffect(() => {
    if (isEmpty) return;
    const fill = () => {
      // Clearing the mark comes before the redraw, since the effect that loads runs after that
      // drawing and would otherwise take these rows as done.
      filledWith.current = undefined;
      redraw();
    };
    const detach = [viewport.attach(box.current!, content.current!), wayToStart.attach(box.current!, fill)];
    return () => {
      for (const end of detach) end();
    };
  }, [viewport, wayToStart, isEmpty]);
  // Has no dependencies, so the viewport hears of every drawing, and before the browser paints it.
  useLayoutEffect(() => viewport.onDrawn(drawn));

  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    // Paper has no scrolling, so all rows are drawn for it and the slice returns afterwards.
    window.addEventListener("beforeprint", () => viewport.drawWhole(true), { signal });
    window.addEventListener("afterprint", () => viewport.drawWhole(false), { signal });
    return () => listening.abort();
  }, [viewport]);

  const newest = messages.at(-1);
  // Only a newest message of the person that carries a sendStatus counts, so history read from the
  // backend doesn't move the view. As the effect depends on the id, a status that changes to
  // another doesn't scroll again.
  const ownNewest = newest?.role === "user" && newest.sendStatus ? newest.id : undefined;
  useLayoutEffect(() => {
    if (ownNewest) viewport.followLatest();
  }, [viewport, ownNewest]);

  useScrollTargetNavigation(rows, viewport, content);

  const loadMore = () => {
    // These stop every request, whatever the reason for it; the check of isLoadingMore keeps the
    // many scroll events from asking for the same page twice.
    if (!hasMore || isLoadingMore || !box.current || viewport.isBarHeld()) return;
    // Near the top means less than 800 pixels: at 799 a page is fetched, at 800 not. A search and
    // the way to the start go on fetching wherever the view is.
    if (isSearching || wayToStart.isWanted() || box.current.scrollTop < LOAD_MORE_PX) onLoadMore?.();
  };
  // also when a page doesn't fill the window and can't be scrolled; one that failed waits for the next scroll
  useEffect(() => {
    // The effect follows every drawing, so the mark is what ends the loop. While a page loads it
    // returns without marking, and so tries again once loading is over.
    if (isLoadingMore || filledWith.current === rows) return;
    filledWith.current = rows;
    loadMore();
    const [first] = rows;
    // The way to the start ends only when no older page is left; until then each new page leads to
    // the next request above.
    if (hasMore || !first || !wayToStart.isWanted()) return;
    wayToStart.hasEnded();
    viewport.show(first.key, idsOf(first)[0]!, false);
  });

  // Must stay below all hooks, whose number may not differ between drawings. A busy session
  // without rows goes on, to show that the agent is at work.
  if (rows.length === 0 && !isBusy) return empty ?? null;
  return (
    <div className={cx("@container/list relative flex min-h-0 flex-1 flex-col", className)}>
      <div
        ref={box}
        role="log"
        // what the agent is at is told by itself; every word of an answer would be too much
        aria-live="off"
        aria-label={t("messageList.label", "对话")}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- for the keys that scroll
        tabIndex={0}
        onScroll={loadMore}
        // as wide as the composer, also once there is a scrollbar
        className="relative min-h-0 flex-1 overflow-x-hidden overflow-y-auto -outline-offset-2 [scrollbar-gutter:stable_both-edges]"
      >
        <div
          ref={takeContent}
          onClickCapture={({ target }) => viewport.onPress(target as Element)}
          className="conversation-column py-4"
        >
          <div style={{ height: drawn.above }} />
          {rows.slice(drawn.first, drawn.end).map((row, place) => (
            <div key={row.key} data-message-enter-key={row.key} className="pb-3">
              <MessageListRow
                row={row}
                sessionId={sessionId}
                tabScopeKey={tabScopeKey}
                {...placeIn(rows, drawn.first + place, isBusy)}
              />
            </div>
          ))}
          <div style={{ height: drawn.below }} />
          {isBusy && <Awaited rows={rows} sessionId={sessionId} />}
          {!isBusy && <Status sessionId={sessionId} onLine={viewport.followLatest} />}
        </div>
      </div>
      {turns.length > 1 && (
        <TurnNavigatorRail
          entries={turns}
          scroller={box}
          rowInSight={viewport.rowInSight}
          onSelect={({ id, index }) => viewport.show(rows[index]!.key, id, true)}
        />
      )}
      <Announcement sessionId={sessionId} />
      {isSearching && (
        <SearchBar
          field={searchField}
          messages={said}
          isLoading={isLoadingMore}
          content={content}
          onShow={(messageId) => {
            // One turn may hold several messages, so the id is sought in each row's list and not
            // compared with a key.
            const row = rows.find((other) => idsOf(other).includes(messageId));
            if (!row) return;
            // Unfolded before the row is shown, as the hit may stand in the part of a long text
            // that folding cuts off.
            openKept(messageKey(messageId));
            viewport.show(row.key, messageId, false);
          }}
          onClose={() => {
            setSearching(false);
            // The field that had the focus goes away, so the list takes it and the scroll keys
            // work at once; preventScroll leaves the hit where it is.
            box.current?.focus({ preventScroll: true });
          }}
        />
      )}
      {isLoadingMore && <Spinner className="absolute top-2 left-1/2 -translate-x-1/2" />}
      {!viewport.isFollowing() && (
        <IconButton
          label={t("messageList.toLatest", "回到最新消息")}
          variant="secondary"
          // where lines end, it hides the fewest words
          className="absolute right-[max(20px,calc(50cqw-360px))] bottom-3 size-8 rounded-full bg-raised shadow-floating"
          onClick={viewport.followLatest}
        >
          <ArrowDown size={16} />
        </IconButton>
      )}
    </div>
  );
}

export type EmbeddedMessageTimelineProps = Pick<MessageViewProps, "sessionId" | "tabScopeKey">;

/** The same inside of something else that scrolls, as below the line of a subagent. */
export function EmbeddedMessageTimeline({ sessionId, tabScopeKey = null }: EmbeddedMessageTimelineProps) {
  // There is no viewport here: all rows are drawn, and the place in the map is already the place
  // in the list.
  const messages = useChatStore((state) => state.messagesBySessionId[sessionId] ?? NO_MESSAGES);
  const isBusy = useSessionBusy(sessionId);
  const [buildRows] = useState(rowBuilder);
  const rows = useMemo(() => buildRows(messages), [buildRows, messages]);
  return (
    <div data-testid="embedded-message-timeline" data-message-count={messages.length} className="grid gap-3">
      {rows.map((row, place) => (
        <MessageListRow
          key={row.key}
          row={row}
          sessionId={sessionId}
          tabScopeKey={tabScopeKey}
          {...placeIn(rows, place, isBusy)}
        />
      ))}
      {isBusy && <Awaited rows={rows} sessionId={sessionId} />}
    </div>
  );
}

/** The sign that the agent is at work while no row shows it yet. */
function Awaited({ rows, sessionId }: { rows: readonly MessageRow[]; sessionId: string }) {
  // A turn at the end shows its own progress. With a turn followed by a notice, the notice is
  // last, so the sign is drawn and asks whether the turn at place 0 still goes on; without any
  // turn the index is -1 and nothing has begun.
  if (rows.at(-1)?.kind === "turn") return null;
  const lastTurn = rows.findLastIndex(({ kind }) => kind === "turn");
  return <AwaitedTurn sessionId={sessionId} hasBegun={lastTurn >= 0 && isContinued(rows, lastTurn, true)} />;
}

/** What Norvane says of the conversation right now: it answers a command, for which the person looks here. */
function Status({ sessionId, onLine }: { sessionId: string; onLine: () => void }) {
  const line = useChatRuntimeStore((state) => state.statusLineBySessionId[sessionId]);
  // Each new line object leads to the end of the list, since the line stands below all rows; a
  // line that is taken away doesn't scroll.
  useLayoutEffect(() => {
    if (line) onLine();
  }, [line, onLine]);
  return (
    <p
      role="status"
      className={cx("pb-3 text-center text-sm text-muted empty:hidden", line?.isRunning && "text-running")}
    >
      {line?.text}
    </p>
  );
}

/** Brings the message into view that somebody jumped to, and in it the words that they have searched for. */
function useScrollTargetNavigation(
  rows: readonly MessageRow[],
  viewport: Pick<ViewportController, "show">,
  content: RefObject<HTMLElement | null>,
): void {
  // A target whose message isn't loaded yet stays in the store, and the effect tries again with
  // every new set of rows.
  const target = useChatStore((state) => state.scrollTargetMessageId);
  useEffect(() => {
    const row = target && rows.find((other) => idsOf(other).includes(target));
    if (!row) return;
    const {
      scrollTargetHighlight,
      scrollTargetHighlightTerms: terms,
      clearScrollTarget,
    } = useChatStore.getState();
    // Opening comes before showing and marking, so that the terms aren't sought in a text that is
    // still folded.
    if (terms) openKept(messageKey(target));
    viewport.show(row.key, target, scrollTargetHighlight);
    if (terms && content.current) markTerms(content.current, target, terms);
    // Cleared last, or the next change of rows would pull the reader back to the same message.
    clearScrollTarget();
  }, [target, rows, viewport, content]);
}

/**
 * Gives every kind of row the same shape, an array that for all but turns holds exactly one
 * message.
 */
const messagesOf = (row: MessageRow) => (row.kind === "turn" ? row.messages : [row.message]);
const idsOf = (row: MessageRow): string[] => messagesOf(row).map(({ id }) => id);

/** Remembers its rows, so that the next ones take over what hasn't changed. */
function rowBuilder() {
  // The assignment below both keeps the new rows for the next call and returns them, so each build
  // has the previous one to take unchanged row objects from.
  let rows: readonly MessageRow[] = [];
  return (messages: readonly ChatMessage[]) => (rows = buildMessageRows(messages, rows));
}

interface MessageListRowProps {
  row: MessageRow;
  sessionId: string;
  tabScopeKey: string | null;
  /** Whether nothing stands below the row. */
  isLast: boolean;
  isContinued: boolean;
}

/**
 * Needs the place in the whole list, not in the drawn slice: with drawing begun at 20, the fourth
 * drawn row is 23. The results reach the row as separate booleans, so memo draws again only rows
 * for which one has changed.
 */
const placeIn = (rows: readonly MessageRow[], place: number, isBusy: boolean) => ({
  isLast: place === rows.length - 1,
  isContinued: isContinued(rows, place, isBusy),
});

/** A message that can't be drawn takes none of the others with it. */
const MessageListRow = memo(function MessageListRow(props: MessageListRowProps) {
  // A row that failed is tried again as soon as its row object is another one, as when more of its
  // message arrives.
  return (
    <ErrorBoundary fallback={<MessageRenderErrorFallback row={props.row} />} resetKeys={[props.row]}>
      <RowContent {...props} />
    </ErrorBoundary>
  );
});

function MessageRenderErrorFallback({ row }: { row: MessageRow }) {
  const { t } = useTranslation("chat");
  // The copy holds all messages of the row, for a turn its whole list, and is put into JSON by a
  // function instead of during drawing.
  const messages = messagesOf(row);
  const who = row.kind === "person" ? t("message.user", "你") : t("message.assistant", "AI 助手");
  return (
    <StatusNotice
      tone="warning"
      title={who + t("message.renderError", "：此消息无法显示")}
      actions={
        <CopyButton
          text={() => JSON.stringify(messages, null, 2)}
          label={t("message.copyRawContent", "复制原始内容")}
        />
      }
    />
  );
}

/**
 * Only a turn needs to know its place, so isLast and isContinued are taken out before the rest,
 * session and tab scope, is passed on to the other kinds.
 */
function RowContent({ row, isLast, isContinued, ...rest }: MessageListRowProps) {
  if (row.kind === "person") return <UserMessageBubble message={row.message} {...rest} />;
  if (row.kind === "notice") return <SystemNoticeRow message={row.message} {...rest} />;
  if (row.kind === "report") return <ReportRow message={row.message} {...rest} />;
  const { messages, earlier } = row;
  return <AssistantTurn {...{ messages, earlier, isLast, isContinued }} {...rest} />;
}
