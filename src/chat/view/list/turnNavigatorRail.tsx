import { shorten } from "#protocol/shorten.ts";
import { type RefObject, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { extractConversationReference } from "#src/chat/runtime/conversationReference.ts";
import { cx } from "#src/ui/className.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";
import type { MessageRow } from "./rows.ts";

export interface TurnEntry {
  /** The id of the message that opens the turn. */
  id: string;
  /** The index of the turn's row. */
  index: number;
  preview: string;
}

const PREVIEW_LENGTH = 120;
/**
 * How many turns show at most: as many as find room from the upper edge to the lower one, around where somebody reads.
 */
const SHOWN_TURNS = 100;

export const turnsIn = (rows: readonly MessageRow[]): TurnEntry[] =>
  rows.flatMap((row, index) => {
    if (row.kind !== "person") return [];
    const { words } = extractConversationReference(row.message);
    return { id: row.message.id, index, preview: shorten(words.trim(), PREVIEW_LENGTH) };
  });

export interface TurnNavigatorRailProps {
  entries: readonly TurnEntry[];
  scroller: RefObject<HTMLElement | null>;
  /** The row at the upper edge; the last one at the end. */
  rowInSight: () => number;
  onSelect: (entry: TurnEntry) => void;
}

/** A dot for each of the person's messages, along the conversation's edge. */
export function TurnNavigatorRail({ entries, scroller, rowInSight, onSelect }: TurnNavigatorRailProps) {
  const { t } = useTranslation("chat");
  const [active, setActive] = useState(entries.length - 1);
  useEffect(() => {
    const follow = () => {
      const row = rowInSight();
      setActive(
        Math.max(
          0,
          entries.findLastIndex(({ index }) => index <= row),
        ),
      );
    };
    let frame = requestAnimationFrame(follow);
    const later = () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(follow);
    };
    const element = scroller.current;
    element?.addEventListener("scroll", later, { passive: true });
    return () => {
      cancelAnimationFrame(frame);
      element?.removeEventListener("scroll", later);
    };
  }, [entries, scroller, rowInSight]);

  const first = Math.max(0, Math.min(active - SHOWN_TURNS / 2, entries.length - SHOWN_TURNS));
  return (
    <nav
      aria-label={t("turnNav.railLabel", "对话轮次导航")}
      className="pointer-events-none absolute inset-y-0 left-1 z-1 flex w-3 flex-col justify-center py-4"
    >
      {entries.slice(first, first + SHOWN_TURNS).map((entry, place) => {
        const isActive = first + place === active;
        const preview = entry.preview || t("turnNav.emptyPreview", "（无文本内容）");
        return (
          <Tooltip key={entry.id} content={preview} side="right" className="line-clamp-3 max-w-80">
            <button
              type="button"
              aria-label={t("turnNav.jumpToTurn", {
                index: first + place + 1,
                preview,
                defaultValue: "跳转到第 {{index}} 轮：{{preview}}",
              })}
              aria-current={isActive || undefined}
              data-active={isActive || undefined}
              // one way in for the keyboard, which has the list's own keys besides
              tabIndex={isActive ? 0 : -1}
              onClick={() => onSelect(entry)}
              className="group/dot pointer-events-auto flex min-h-1.5 flex-[0_1_20px] items-center"
            >
              <span
                className={cx(
                  "h-1 rounded-full transition-[width,background-color] duration-(--motion-fast)",
                  isActive
                    ? "w-2 bg-muted"
                    : "w-1 bg-line-strong group-hover/dot:w-2 group-hover/dot:bg-muted",
                )}
              />
            </button>
          </Tooltip>
        );
      })}
    </nav>
  );
}
