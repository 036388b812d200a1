/*
 * Draws the floating button that stands for a conversation, and lets the person drag, throw or
 * nudge it to another place. The place is kept in the UI store as a side and a ratio of the free
 * height, so it still fits when the viewport changes; pixels are worked out from it when needed.
 * During a drag the stored place stays as it is and only an offset is drawn on top, until letting
 * go turns the sum into a new place. A press that never became a drag ends as a click and expands
 * the conversation, while Activity puts the state of the session into words.
 */
import { type KeyboardEvent, type PointerEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ChatSession } from "#protocol/api/chat.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { RunStatusGlyph } from "#src/chat/sessions/sessionStatusIcon.tsx";
import { useSessionActivityIndicator } from "#src/chat/sessions/useSessionActivityIndicator.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { cx } from "#src/ui/className.ts";
import { capsuleAt, FOOTER_PX, MARGIN_PX, type Point, placementAt, type Size } from "./geometry.ts";

interface AgentChatCapsuleProps {
  /** The conversation's id; null for a new task. */
  sessionId: string | null;
  viewport: Size;
  /** Answers that came later are new to the person. */
  seenUntilTs: number;
  onExpand: (size: Size) => void;
}

/**
 * Used both as the drawn height and in the sum for the top edge, so the two agree. The host's
 * first guess for the capsule's size repeats the number.
 */
const HEIGHT_PX = 48;
/** A hand that presses isn't quite still. */
const DRAG_PX = 4;
/** How much the capsule gives way beyond the edges. */
const ELASTIC = 0.08;
/**
 * A share of the free height, not pixels: ten presses lead from the top (0) to the bottom (1).
 */
const KEY_STEP = 0.1;
/** How long somebody holds the capsule still who doesn't throw it. */
const HELD_MS = 80;

/** Who works on the task and how far they are, in a place that the person can move. */
export function AgentChatCapsule({ sessionId, viewport, seenUntilTs, onExpand }: AgentChatCapsuleProps) {
  const { t } = useTranslation("chat");
  const session = useChatStore((state) => (sessionId ? state.getSessionById(sessionId) : undefined));
  // The selected agent steps in for a new task, for a session without an agent, and for one whose
  // agent isn't in the store.
  const agent = useAgentStore(({ agents, selectedAgent }) =>
    session?.agent_id ? (agents[session.agent_id] ?? selectedAgent) : selectedAgent,
  );
  const { button, moved, wasMoved, dragProps, placement, setPlacement } = useCapsuleDrag(viewport);
  const moveByKey = (event: KeyboardEvent) => {
    // Keys other than the four arrows give undefined in both tables and return before
    // preventDefault, so Enter and Space still press the button.
    const step = { ArrowUp: -KEY_STEP, ArrowDown: KEY_STEP }[event.key];
    const side = ({ ArrowLeft: "left", ArrowRight: "right" } as const)[event.key];
    if (step === undefined && !side) return;
    event.preventDefault();
    setPlacement({ side: side ?? placement.side, yRatio: placement.yRatio + (step ?? 0) });
  };
  // Must match the room in capsuleAt, from which the drag reckons. In a viewport 800 px high it is
  // 800 - 112 = 688, so a ratio of 0.5 puts the top at 16 + 344 = 360.
  const room = `100% - ${HEIGHT_PX + MARGIN_PX + FOOTER_PX}px`;
  return (
    <button
      ref={button}
      type="button"
      data-agent-chat-capsule=""
      title={t("capsule.expand", "打开对话")}
      {...dragProps}
      onKeyDown={moveByKey}
      onClick={({ currentTarget: { offsetWidth: width, offsetHeight: height } }) =>
        !wasMoved() && onExpand({ width, height })
      }
      style={{
        height: HEIGHT_PX,
        [placement.side]: MARGIN_PX,
        top: `calc(${MARGIN_PX}px + (${room}) * ${placement.yRatio})`,
        translate: moved && `${moved.x}px ${moved.y}px`,
      }}
      className={cx(
        "pointer-events-auto absolute flex max-w-90 touch-none items-center gap-2 rounded-full border border-line bg-raised pr-4 pl-2 text-left shadow-floating transition-[opacity,scale,border-color] duration-(--motion-normal) hover:border-line-strong focus-visible:outline-2 focus-visible:outline-ring starting:scale-95 starting:opacity-0 motion-reduce:scale-100",
        moved ? "cursor-grabbing" : "cursor-grab",
      )}
    >
      <AgentAvatar avatar={agent?.avatar} />
      <span className="min-w-0">
        <span className="block truncate font-semibold">
          {agent?.name || t("capsule.agentFallback", "Agent")}
        </span>
        {session ? (
          <Activity session={session} seenUntilTs={seenUntilTs} />
        ) : (
          <span className="block truncate text-sm text-muted">{t("panel.newChat", "新任务")}</span>
        )}
      </span>
    </button>
  );
}

function Activity({ session, seenUntilTs }: { session: ChatSession; seenUntilTs: number }) {
  const { t } = useTranslation("chat");
  const activity = useSessionActivityIndicator(session, seenUntilTs);
  const { status, completedToolCalls, queuedCount, unreadCount } = activity;
  const words = () => {
    switch (status) {
      case "working":
        // Waiting messages come before the count of tool calls: with 2 queued and 5 calls done,
        // only the 2 are mentioned.
        if (queuedCount > 0) return t("capsule.queued", "{{count}} 条消息排队中", { count: queuedCount });
        return completedToolCalls > 0
          ? t("capsule.toolsUsed", { count: completedToolCalls })
          : t("sessionList.working", "Agent 正在工作");
      case "suspended":
        return t("sessionList.suspended", "连接中断，正在等待消息");
      case "waiting":
        return t("sessionList.waiting", "Agent 在等你");
      case "paused":
        return t("sessionList.lastRunPaused", "运行已暂停");
      case "failed":
        return t("sessionList.lastRunFailed", "上次运行失败");
      default:
        // Reached by "unread" and "none", the two states that have no glyph below.
        return unreadCount > 0
          ? t("capsule.unread", "{{count}} 条新回复", { count: unreadCount })
          : t("capsule.expand", "打开对话");
    }
  };
  // The number in the badge is hidden from screen readers. It stays away while the agent works or
  // waits, even if there are unread answers.
  return (
    <span role="status" className="flex items-center gap-1.5 text-sm text-muted">
      {status !== "unread" && status !== "none" && (
        <span aria-hidden className="flex shrink-0 [&_svg]:size-3.5">
          <RunStatusGlyph status={status} />
        </span>
      )}
      <span className={cx("truncate", status === "waiting" && "font-semibold text-foreground")}>
        {words()}
      </span>
      {unreadCount > 0 && status !== "working" && status !== "waiting" && (
        <Badge tone="count">
          <span aria-hidden>{unreadCount}</span>
        </Badge>
      )}
    </span>
  );
}

/** Drags the capsule. It follows the pointer from where it was taken, and glides to its side once it is let go. */
function useCapsuleDrag(viewport: Size) {
  const placement = useUIStore((state) => state.agentChatCapsulePlacement);
  const setPlacement = useUIStore((state) => state.setAgentChatCapsulePlacement);
  const button = useRef<HTMLButtonElement>(null);
  const [moved, setMoved] = useState<Point>();
  // A ref, since pointer events can follow each other before React renders again, and each step
  // needs the result of the last. The state above only serves the drawing.
  const drag = useRef<{
    from: Point;
    last: Point & { time: number };
    velocity: Point;
    /** How far the capsule is from its place, once this is a drag. */
    moved?: Point;
  }>(undefined);
  // Kept apart from the drag, which is already cleared on release, because the click handler asks
  // for it afterwards.
  const hasMoved = useRef(false);
  const sizeOf = () => {
    const { offsetWidth: width, offsetHeight: height } = button.current!;
    return { width, height };
  };

  const end = ({ timeStamp }: PointerEvent) => {
    // Taken out first, so that moves after the release find no drag and a second end does nothing.
    const dragged = drag.current;
    drag.current = undefined;
    // a quick hand lets it go before the last step is drawn
    const way = dragged?.moved;
    if (!way) return;
    // The velocity is that of the last move and doesn't fade while the pointer rests. Without this
    // check, somebody who drags fast, stops for a second and lets go would still throw the
    // capsule.
    const isThrown = timeStamp - dragged.last.time < HELD_MS;
    const size = sizeOf();
    const rest = capsuleAt(placement, size, viewport);
    // The offset was measured from the stored place, so the two together give the corner as it was
    // drawn at the release.
    const at = { x: rest.x + way.x, y: rest.y + way.y };
    const next = placementAt(at, isThrown ? dragged.velocity : { x: 0, y: 0 }, size, viewport);
    const target = capsuleAt(next, size, viewport);
    setPlacement(next);
    setMoved(undefined);
    // the click that ends the drag comes right behind
    setTimeout(() => (hasMoved.current = false));
    // The new place is already stored by now; only the glide is left out.
    if (matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    // The button already stands at its target, so the glide starts from the difference: released
    // at x 500 with the target at 744, it runs from -244px to 0.
    button.current?.animate(
      [{ translate: `${at.x - target.x}px ${at.y - target.y}px` }, { translate: "0 0" }],
      { duration: 200, easing: "cubic-bezier(0.23, 1, 0.32, 1)" },
    );
  };
  const dragProps = {
    onPointerDown(event: PointerEvent) {
      const { clientX: x, clientY: y, timeStamp } = event;
      // Other mouse buttons and further fingers start no drag, so one pointer at a time sets the
      // start point.
      if (event.button !== 0 || !event.isPrimary) return;
      // a quick hand has left it before it follows
      event.currentTarget.setPointerCapture(event.pointerId);
      drag.current = {
        from: { x, y },
        last: { x, y, time: timeStamp },
        velocity: { x: 0, y: 0 },
      };
    },
    onPointerMove(event: PointerEvent) {
      const now = drag.current;
      if (!now) return;
      const { clientX: x, clientY: y, timeStamp: time } = event;
      if (!now.moved) {
        // Short of the threshold it stays a click: 3 px across and 2 down are about 3.6 and do
        // nothing, 3 and 3 are about 4.2 and begin the drag.
        if (Math.hypot(x - now.from.x, y - now.from.y) < DRAG_PX) return;
        hasMoved.current = true;
        // it doesn't jump to the pointer
        now.from = { x, y };
      }
      // Two events can bear the same time; at least 1 ms keeps the division finite. The speed is
      // in pixels per millisecond, as placementAt expects.
      const passed = Math.max(1, time - now.last.time);
      now.velocity = { x: (x - now.last.x) / passed, y: (y - now.last.y) / passed };
      now.last = { x, y, time };
      const size = sizeOf();
      const rest = capsuleAt(placement, size, viewport);
      // The give applies to the absolute corner, then the resting place is taken off again,
      // because translate counts from there.
      now.moved = {
        x: withGive(rest.x + x - now.from.x, size.width, viewport.width) - rest.x,
        y: withGive(rest.y + y - now.from.y, size.height, viewport.height) - rest.y,
      };
      setMoved(now.moved);
    },
    onPointerUp: end,
    onPointerCancel: end,
  };
  return { button, moved, wasMoved: () => hasMoved.current, dragProps, placement, setPlacement };
}

/**
 * Holds a coordinate between the margins and lets 8% of the excess through. With a length of 240
 * in 1000 the limit is 744, so 844 becomes 744 + 8 = 752. Where the capsule doesn't fit, the limit
 * falls back to the margin. The footer isn't counted here: a drag may go lower than the capsule
 * can rest, and placementAt brings it back.
 */
function withGive(at: number, length: number, all: number): number {
  const held = Math.min(Math.max(at, MARGIN_PX), Math.max(MARGIN_PX, all - length - MARGIN_PX));
  return held + (at - held) * ELASTIC;
}
