/*
 * Shows who has something open as a short row of faces, with a popover that lists everybody.
 * PresenceAvatars merges the peers with self through othersThan, then splits the result into shown
 * and hidden. useHoverList holds the open state and one closing timer, and its handlers sit on
 * both the row and the popover, so that moving from one to the other keeps the list open.
 * ParticipantAvatar draws a single face in either place.
 */
import { type FocusEvent, type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { colorFromSeed, initialsOf, UserAvatar } from "#src/ui/avatar.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Popover, PopoverAnchor, PopoverContent } from "#src/ui/popover.tsx";

/** Somebody, or an agent, who has a document, table or deck open. */
export interface Participant {
  /**
   * Identity for removing duplicates, React's key, and the seed of the fallback colour.
   */
  id: string;
  /**
   * May be empty; the list then shows the translated word for an unknown user.
   */
  name: string;
  /** "agent", or a person. */
  type?: string | undefined;
  /**
   * Used only for a person with neither picture nor name; agents have a fixed colour.
   */
  color?: string | undefined;
  avatar?: string | null | undefined;
}

export interface PresenceAvatarsProps {
  peers: readonly Participant[];
  /** The person in front of this window; without them nobody is shown. */
  self: Participant | null;
  isOnline: boolean;
  /**
   * Places in the row, where the overflow button takes one of them.
   */
  maxInline?: number;
  className?: string;
}

/** How long the list stays open behind the pointer: long enough to reach it from the faces. */
const CLOSE_DELAY_MS = 150;
const AGENT_COLOR = "#7d6a58";

/** Who is here, with the whole list under the pointer. */
export function PresenceAvatars({ peers, self, isOnline, maxInline = 3, className }: PresenceAvatarsProps) {
  const { t } = useTranslation("collab");
  const { isOpen, setOpen, follow } = useHoverList();
  // Stands after the hooks, which have to run in the same order on every render.
  if (!isOnline || !self) return null;
  // Self goes last, as the very object passed in; the comparisons with === self below rely on
  // that. othersThan has already removed any peer with the same id. Of two peers with one id, the
  // later entry wins but keeps the earlier one's position.
  const everybody = [...othersThan(self, peers), self];
  const room = Math.max(0, maxInline);
  // When not all fit, one place is given up for the button. With room 3, four people give two
  // faces and hidden 2, while three people give three faces and hidden 0. A room of 0 or 1 shows
  // no face once there are more people than that, and the inner Math.max keeps slice from getting
  // -1, which would cut from the end.
  const shown = everybody.length > room ? everybody.slice(0, Math.max(0, room - 1)) : everybody;
  const hidden = everybody.length - shown.length;
  const count = t("presence.onlineCount", "{{count}} 人在线", { count: everybody.length });
  // Shared by both forms of the button. A pointer click has a detail of at least 1 and therefore
  // leaves the list open; a click from the keyboard has 0 and toggles it.
  const toggle = {
    "aria-expanded": isOpen,
    "aria-haspopup": "dialog",
    // a press comes after the pointer, which has opened it
    onClick: ({ detail }: MouseEvent) => setOpen(detail > 0 || !isOpen),
  } as const;
  // Only for the titles of the faces; the popover shows self by name with a badge.
  const nameOf = (participant: Participant) =>
    participant === self ? t("presence.self", "你") : participant.name || t("presence.unknown", "未知用户");

  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverAnchor>
        <div {...follow} className={cx("flex shrink-0 items-center gap-1.5", className)}>
          <span className="flex -space-x-1">
            {shown.map((participant) => (
              <ParticipantAvatar
                key={participant.id}
                participant={participant}
                title={nameOf(participant)}
                className="ring-2 ring-surface"
              />
            ))}
          </span>
          {hidden > 0 ? (
            <>
              <Button
                {...toggle}
                variant="quiet"
                size="small"
                className="px-1"
                aria-label={t("presence.overflowAria", "还有 {{count}} 人在线，展开全部", { count: hidden })}
              >
                ···
              </Button>
              <span className="text-sm text-muted tabular-nums @max-[26rem]/bar:hidden">{count}</span>
            </>
          ) : (
            <Button
              {...toggle}
              variant="quiet"
              size="small"
              className="px-1 tabular-nums @max-[26rem]/bar:hidden"
            >
              {count}
            </Button>
          )}
        </div>
      </PopoverAnchor>
      <PopoverContent
        align="end"
        aria-label={t("presence.listTitle", "当前在线（{{count}}）", { count: everybody.length })}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => event.preventDefault()}
        {...follow}
        className="max-h-80 p-2"
      >
        <h3 className="px-1 pb-1 text-sm font-semibold text-muted">
          {t("presence.listTitle", "当前在线（{{count}}）", { count: everybody.length })}
        </h3>
        <ul>
          {everybody.map((participant) => (
            <li key={participant.id} className="flex h-8 items-center gap-2 px-1">
              <ParticipantAvatar participant={participant} size={24} />
              <span className="min-w-0 flex-1 truncate">
                {participant.name || t("presence.unknown", "未知用户")}
              </span>
              {participant === self ? (
                <Badge>{t("presence.self", "你")}</Badge>
              ) : (
                participant.type === "agent" && <Badge>{t("presence.agent", "Agent")}</Badge>
              )}
            </li>
          ))}
        </ul>
      </PopoverContent>
    </Popover>
  );
}

/** The others who are here. Whoever has it open in several windows is here once. */
export const othersThan = (self: Participant | null, peers: readonly Participant[]): Participant[] => [
  ...new Map(peers.filter(({ id }) => id !== self?.id).map((peer) => [peer.id, peer])).values(),
];

/** Opens under the pointer and at the keyboard's focus, and waits a little before it closes. */
function useHoverList() {
  const [isOpen, setOpen] = useState(false);
  // At most one close is pending, since enter and leave both clear it first. A ref, because
  // changing it needn't render anything.
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Keeps a pending close from firing after the component is gone.
  useEffect(() => () => clearTimeout(closing.current), []);
  const enter = () => {
    clearTimeout(closing.current);
    setOpen(true);
  };
  // Leaving the faces at 0 ms and entering the list at 100 ms cancels the close; entering after
  // 150 ms finds it already closed.
  const leave = () => {
    clearTimeout(closing.current);
    closing.current = setTimeout(() => setOpen(false), CLOSE_DELAY_MS);
  };
  return {
    isOpen,
    setOpen,
    follow: {
      onPointerEnter: enter,
      onPointerLeave: leave,
      onBlur: leave,
      // Focus that comes from a press doesn't open the list, but it still cancels the close that a
      // blur has just scheduled, as when focus moves within the row.
      onFocus: ({ target }: FocusEvent) =>
        target.matches(":focus-visible") ? enter() : clearTimeout(closing.current),
      onKeyDown: (event: KeyboardEvent) => event.key === "Escape" && setOpen(false),
    },
  };
}

export interface ParticipantAvatarProps {
  participant: Participant;
  title?: string;
  /** The pictures' size in pixels. */
  size?: number;
  className?: string;
}

/**
 * Without a title, as in the popover's rows, the face has no tooltip, since the name stands beside
 * it.
 */
export function ParticipantAvatar({ participant, title, size = 20, className }: ParticipantAvatarProps) {
  const { id, name, type, color, avatar } = participant;
  const isAgent = type === "agent";
  // A person with a picture or a name gets UserAvatar. Agents never do, even with both, so they
  // look alike everywhere.
  if (!isAgent && (avatar || name))
    return (
      <span title={title} className="inline-flex">
        <UserAvatar
          name={name}
          seed={id}
          avatarUrl={avatar ?? null}
          size={size}
          decorative
          className={className}
        />
      </span>
    );
  // What is left is an agent, or a person with neither picture nor name. An empty colour counts as
  // none, and the one derived from the id takes its place.
  return (
    <span
      title={title}
      style={{
        width: size,
        height: size,
        backgroundColor: isAgent ? AGENT_COLOR : color || colorFromSeed(id),
      }}
      className={cx(
        "inline-flex shrink-0 items-center justify-center rounded-full text-2xs font-semibold text-white select-none",
        className,
      )}
    >
      {isAgent ? "AI" : initialsOf(name)}
    </span>
  );
}
