/*
 * Shows a conversation's messages as a scrolling log of which only a stretch of rows is in the
 * page. Messages from the store become rows, the viewport controller picks the stretch to draw,
 * and layout effects tell it what was drawn and where to go. Scrolling and drawing both lead to
 * fetchMore, which loads pages at either end, and to markRead, which reports the lowest message in
 * view. A jump target goes before the first unread message when the list opens.
 */
import { ArrowDown } from "lucide-react";
import { useCallback, useEffect, useLayoutEffect, useMemo, useReducer, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { labelled } from "#src/services/phrases.ts";
import { IconButton } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { Spoken } from "#src/ui/spoken.tsx";
import { createViewportController, createWayToStart, type ViewportController } from "#src/ui/reading.ts";
import { KEPT_MESSAGES, LOAD_MORE_PX, READ_EVERY_MS, ROW_PX, SPARE_MESSAGES } from "../model/constants.ts";
import { type IMMessage, summaryOf } from "../model/messages.ts";
import { useOfConversation } from "../useConversations.ts";
import { useIMStore } from "../useIMStore.ts";
import { useMessageKeys } from "./messageKeys.ts";
import { IMMessageRow } from "./messageRow.tsx";
import { buildRows, type IMRow, type UnreadSpan } from "./rows.ts";
import { IMScrollLockProvider } from "./scrollLock.tsx";
import { useIsLookedAt } from "./useIsLookedAt.ts";

interface IMMessageListProps {
  conversationId: string;
  /**
   * Goes through useIsLookedAt; as long as that says no, nothing is marked as read.
   */
  isInSight: boolean;
}

/**
 * A shared constant, since a fresh [] at each drawing would be a new reference and make the rows
 * be built again.
 */
const NONE: readonly IMMessage[] = [];

/** What was said. It stays where somebody reads, and follows the newest words once they are at the end. */
export function IMMessageList({ conversationId, isInSight }: IMMessageListProps) {
  const { t } = useTranslation(["kivchat", "chat"]);
  const messages = useIMStore((state) => state.messages[conversationId] ?? NONE);
  // Before the first load there is no log: both flags are false, and the missing revision makes
  // the empty view show a spinner.
  const {
    hasMore = false,
    hasNewer = false,
    revision,
  } = useIMStore(({ logs }) => logs[conversationId]) ?? {};
  const isLoading = useIMStore((state) => state.messageLoadingByConversation[conversationId] === true);
  // Counts only while the conversation has no log, so a later failure doesn't replace messages
  // that are already there.
  const hasFailed = useIMStore(
    (state) => state.loadError === "loadMessagesFailed" && !state.logs[conversationId],
  );
  const canWrite = useOfConversation(conversationId, ({ can_send: canSend }) => canSend) ?? false;
  const ownId = useAuthStore((state) => state.user?.id ?? null);
  const isLookedAt = useIsLookedAt(isInSight);
  const unread = useUnread(conversationId, isLookedAt);

  // useState calls rowBuilder once and keeps the function it returns; the remembered rows live as
  // long as this list.
  const [build] = useState(rowBuilder);
  const rows = useMemo(() => build(messages, unread, ownId), [build, messages, unread, ownId]);
  const box = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const [, redraw] = useReducer((drawings: number) => drawings + 1, 0);
  // Gives a height for each kind of row, and redraw as the way for the controller to ask for
  // another drawing.
  const [viewport] = useState(() =>
    createViewportController<IMRow>(({ isSystem }) => (isSystem ? ROW_PX.system : ROW_PX.message), redraw),
  );
  const [wayToStart] = useState(() => createWayToStart(viewport));
  // Runs while drawing. Of 500 rows it may give first 480 and end 500: twenty are drawn, and the
  // spacer of height drawn.above stands for the others.
  const drawn = viewport.arrange(rows, hasNewer);

  const isEmpty = rows.length === 0;
  // The scroller exists only if there are rows, so isEmpty is a dependency: the controllers attach
  // when the first rows arrive and let go when the last are gone.
  useLayoutEffect(() => {
    if (isEmpty) return undefined;
    const detach = [viewport.attach(box.current!, content.current!), wayToStart.attach(box.current!, redraw)];
    return () => {
      for (const end of detach) end();
    };
  }, [viewport, wayToStart, isEmpty]);
  // Has no dependencies on purpose: the controller hears of every drawing, before the browser
  // paints it.
  useLayoutEffect(() => viewport.onDrawn(drawn));

  // The newest message still on its way. A new reference means that the person has just sent
  // something, so the list goes to the end even if they were reading further up.
  const ownNewest = messages.findLast(({ _optimistic }) => _optimistic)?.metadata.message_ref;
  useLayoutEffect(() => {
    if (ownNewest) viewport.followLatest();
  }, [viewport, ownNewest]);
  const isTarget = useScrollTarget(conversationId, rows, viewport);
  // Its layout effect runs before the ordinary effect in useScrollTarget clears the target, so
  // isTarget is still true here and the jump isn't overruled.
  useShowNew(rows, viewport, box, isTarget);

  const fetchMore = () => {
    const scroller = box.current;
    // A list without height is hidden, and its scroll position says nothing. While the scrollbar
    // is held, or a page is on its way, nothing is asked for.
    if (!scroller?.clientHeight || isLoading || viewport.isBarHeld()) return;
    const { scrollTop, scrollHeight, clientHeight } = scroller;
    const { loadOlderMessages, loadNewerMessages } = useIMStore.getState();
    // Older messages go first, and newer ones only if no older are wanted. With a scrollHeight of
    // 5000, a clientHeight of 800 and a scrollTop of 4100, 100 pixels are left below to compare
    // with the limit.
    if (hasMore && (wayToStart.isWanted() || scrollTop < LOAD_MORE_PX))
      void loadOlderMessages(conversationId);
    else if (hasNewer && scrollHeight - clientHeight - scrollTop < LOAD_MORE_PX)
      void loadNewerMessages(conversationId);
  };
  // also when a page doesn't fill the window and can't be scrolled; one that failed waits for the next scroll
  const filledWith = useRef<readonly IMRow[]>(undefined);
  // Runs after each drawing, but tries only once for the same rows: a failed page leaves them as
  // they are and so can't start an endless series. A wanted way to the start passes this check and
  // goes on page by page.
  useEffect(() => {
    if (isLoading || isEmpty || (filledWith.current === rows && !wayToStart.isWanted())) return;
    filledWith.current = rows;
    fetchMore();
    // The way to the start ends only when there are no older messages; then it is closed and the
    // first row is shown.
    if (hasMore || !wayToStart.isWanted()) return;
    wayToStart.hasEnded();
    viewport.show(rows[0]!.key, "", false);
  });

  const isFollowing = viewport.isFollowing();
  // Dropping waits for the spare messages, too, so that it happens in batches and not with each
  // arrival. It also waits until the list follows the end, as somebody reading further up may be
  // looking at the old ones.
  useEffect(() => {
    if (isFollowing && messages.length > KEPT_MESSAGES + SPARE_MESSAGES)
      useIMStore.getState().dropOldMessages(conversationId);
  }, [conversationId, isFollowing, messages.length]);

  const markRead = useCallback(() => {
    if (!isLookedAt || !box.current) return;
    // Gives 0 if no numbered message is in view, and then the store isn't told.
    const seen = newestInSight(box.current);
    if (seen) useIMStore.getState().markAsRead(conversationId, seen);
  }, [conversationId, isLookedAt]);
  const lastMarked = useRef(0);
  // Each drawing restarts the timer, but aims at the same moment after the last mark, so frequent
  // drawings can't put it off for good. If the interval were 1000 ms and the last mark 400 ms ago,
  // it would wait 600 ms. Scrolling marks directly, without this pause.
  useEffect(() => {
    let frame = 0;
    const mark = () => {
      // once the list stands where it opens
      frame = requestAnimationFrame(() => {
        lastMarked.current = performance.now();
        markRead();
      });
    };
    const timer = setTimeout(mark, Math.max(0, lastMarked.current + READ_EVERY_MS - performance.now()));
    return () => {
      clearTimeout(timer);
      cancelAnimationFrame(frame);
    };
  });

  const keys = useMessageKeys(box);
  // The newest page is loaded first, because the log may end before it; only then is there a
  // latest row to follow.
  const toLatest = async () => {
    await useIMStore.getState().loadLatestMessages(conversationId);
    viewport.followLatest();
  };

  // Stands below all hooks. A failure comes first, then the spinner as long as there is no
  // revision; only a conversation that has been loaded is called empty. After a failure, one's own
  // waiting messages are listed as well.
  if (isEmpty)
    return (
      <div className="flex min-h-0 flex-1 flex-col items-center justify-center overflow-y-auto">
        {hasFailed && !isLoading ? (
          <LoadFailure
            title={t("loadMessagesFailed", "加载消息失败，请稍后重试")}
            onRetry={() => useIMStore.getState().loadMessages(conversationId)}
          />
        ) : revision === undefined || revision === null ? (
          <Spinner late label={t("loading", "加载中…")} />
        ) : (
          <EmptyState title={t("noMessages", "暂无消息")} />
        )}
        {hasFailed && <Unsent conversationId={conversationId} ownId={ownId} />}
      </div>
    );
  // The attributes on the rows are read elsewhere: data-seq, the id of a row's last message, by
  // newestInSight, and data-message-enter-key by useShowNew. The sender of the first message
  // decides whether the whole row is one's own.
  return (
    <IMScrollLockProvider scrollerRef={box}>
      <div className="@container/list relative flex min-h-0 flex-1 flex-col">
        <div
          ref={box}
          role="log"
          // only what is new is said; else older pages would be read out, too
          aria-live="off"
          aria-label={t("contentFilterMessages", "消息")}
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- for the keys that scroll
          tabIndex={0}
          {...keys.list}
          onScroll={() => {
            fetchMore();
            markRead();
          }}
          // as wide as the field below, also once there is a scrollbar
          className="relative min-h-0 flex-1 overflow-x-hidden overflow-y-auto -outline-offset-2 [scrollbar-gutter:stable_both-edges]"
        >
          <div
            ref={content}
            onClickCapture={({ target }) => viewport.onPress(target as Element)}
            className="conversation-column py-4"
          >
            <div style={{ height: drawn.above }} />
            {rows.slice(drawn.first, drawn.end).map((row) => (
              <div
                key={row.key}
                data-message-enter-key={row.key}
                data-seq={row.messages.at(-1)!.id}
                className={row.isContinued ? "pb-1.5" : "pb-4"}
              >
                <IMMessageRow row={row} isMine={row.messages[0]!.sender_id === ownId} canWrite={canWrite} />
              </div>
            ))}
            <div style={{ height: drawn.below }} />
          </div>
        </div>
        <button type="button" className="sr-only" {...keys.entry}>
          {t("messageActionsMore", "更多")}
        </button>
        <News messages={messages} ownId={ownId} />
        {isLoading && <Spinner late className="absolute top-2 left-1/2 -translate-x-1/2" />}
        {(!isFollowing || hasNewer) && (
          <IconButton
            label={t("chat:messageList.toLatest", "回到最新消息")}
            variant="secondary"
            // where lines end, it hides the fewest words
            className="absolute right-[max(20px,calc(50cqw-360px))] bottom-3 size-8 rounded-full bg-raised shadow-floating"
            onClick={() => void toLatest()}
          >
            <ArrowDown size={16} />
          </IconButton>
        )}
      </div>
    </IMScrollLockProvider>
  );
}

/** What somebody has written to a conversation that couldn't be read: it goes when the connection is back. */
function Unsent({ conversationId, ownId }: { conversationId: string; ownId: string | null }) {
  // Pending messages are one's own, so the rows are drawn as mine and writable without asking.
  // They are built from nothing each time, with no former rows to take over.
  const unsent = useIMStore(({ pending }) => pending[conversationId] ?? NONE);
  return (
    <div className="conversation-column flex flex-col gap-4 py-4">
      {buildRows(unsent, { unread: NOTHING_NEW, ownId }, []).map((row) => (
        <IMMessageRow key={row.key} row={row} isMine canWrite />
      ))}
    </div>
  );
}

const NOTHING_NEW: UnreadSpan = { from: 0, to: 0 };

/** Remembers its rows, so that the next ones take over what hasn't changed. */
function rowBuilder() {
  let rows: readonly IMRow[] = [];
  let madeFor: UnreadSpan | undefined;
  return (messages: readonly IMMessage[], unread: UnreadSpan, ownId: string | null) => {
    // Old rows are offered for reuse only if the span is the very same object, since they carry
    // the mark for where new messages start. A span with equal numbers in a new object has them
    // all built again.
    rows = buildRows(messages, { unread, ownId }, unread === madeFor ? rows : []);
    madeFor = unread;
    return rows;
  };
}

/** What waited to be read when the person came: the line above it stays while they read on. */
function useUnread(conversationId: string, isLookedAt: boolean): UnreadSpan {
  // Read once when the list appears, before anything in it can be marked as read.
  const [span, setSpan] = useState(() => unreadOf(conversationId));
  const wasLookedAt = useRef(isLookedAt);
  useEffect(() => {
    // Only a real change between looking and not looking goes on; the first run does nothing, as
    // the state above is fresh.
    if (wasLookedAt.current === isLookedAt) return;
    wasLookedAt.current = isLookedAt;
    const { from, to } = unreadOf(conversationId);
    // Whoever leaves with 50 read gets 50 to Infinity, so all that arrives counts as unread. If
    // they come back when the last is 53, the span closes to 50 to 53, and message 54, which they
    // see arrive, lies outside.
    setSpan((before) => (isLookedAt ? { from: before.from, to } : { from, to: Infinity }));
  }, [conversationId, isLookedAt]);
  return span;
}

/**
 * A conversation that the store doesn't have gives 0 for both ends.
 */
function unreadOf(conversationId: string): UnreadSpan {
  const conversation = useIMStore.getState().conversations.find(({ id }) => id === conversationId);
  return { from: conversation?.read_seq ?? 0, to: conversation?.last_seq ?? 0 };
}

/** Says what others write from now on. */
function News({ messages, ownId }: { messages: readonly IMMessage[]; ownId: string | null }) {
  const newest = messages.findLast(({ id }) => id > 0);
  // Fixed when the list appears: if the newest was 120, only ids from 121 on are spoken, and
  // loading older pages stays silent.
  const [first] = useState(newest?.id ?? 0);
  // One's own messages and recalled ones aren't read out.
  const isNews = newest && newest.id > first && newest.sender_id !== ownId && !newest.is_deleted;
  const words = isNews ? summaryOf(newest) : "";
  return <Spoken words={words && labelled(newest!.sender_name, words)} of={newest?.id} />;
}

/** Brings the message into sight to which somebody has jumped. */
function useScrollTarget(
  conversationId: string,
  rows: readonly IMRow[],
  viewport: ViewportController,
): boolean {
  // A target in another conversation counts as none, and is left for that one's list.
  const target = useIMStore(({ scrollTarget }) =>
    scrollTarget?.conversationId === conversationId ? scrollTarget.messageId : null,
  );
  useEffect(() => {
    // If the message isn't among the rows yet, the target stays, and the effect tries again when
    // the rows change. It is cleared only after the row has been shown, so that one jump scrolls
    // once.
    const row = target && rows.find(({ messages }) => messages.some(({ id }) => id === target));
    if (!row) return;
    viewport.show(row.key, String(target), true);
    useIMStore.getState().clearScrollTarget();
  }, [target, rows, viewport]);
  return target !== null;
}

/** Begins with the first unread message for whoever comes to more than the window shows. */
function useShowNew(
  rows: readonly IMRow[],
  viewport: ViewportController,
  box: { readonly current: HTMLElement | null },
  isTaken: boolean,
): void {
  const isDone = useRef(false);
  // Acts on the first rows that aren't empty and never again. It is marked as done before the
  // other checks, so that messages arriving later can't move the list.
  useLayoutEffect(() => {
    if (isDone.current || rows.length === 0) return;
    isDone.current = true;
    const first = rows.find(({ startsNew }) => startsNew);
    if (!first || isTaken || !box.current) return;
    const row = box.current.querySelector(`[data-message-enter-key="${CSS.escape(first.key)}"]`);
    // A row missing from the page lies outside the drawn stretch and counts as above. If the first
    // new row is already in view or below its top edge, the list stays where it is.
    const isAbove = !row || row.getBoundingClientRect().top < box.current.getBoundingClientRect().top;
    if (isAbove) viewport.show(first.key, "", false);
  }, [rows, viewport, box, isTaken]);
}

/** The number of the lowest message of which the window shows something. */
function newestInSight(scroller: HTMLElement): number {
  const { bottom } = scroller.getBoundingClientRect();
  const rows = [...scroller.querySelectorAll<HTMLElement>("[data-seq]")];
  // Rows come in page order, so the last match is the lowest. With tops at 100, 400 and 900 and a
  // bottom of 800, the second is taken. Rows whose number isn't above 0 are passed over.
  const seen = rows.findLast(
    (row) => Number(row.dataset["seq"]) > 0 && row.getBoundingClientRect().top < bottom,
  );
  return Number(seen?.dataset["seq"] ?? 0);
}
