/*
 * Offers emojis to pick, either as one compact grid of reactions or as a scrolling panel with
 * recent and standard ones. Each pick, in both variants, goes through one function that records
 * the emoji as recent before it tells the caller. The grids share one component, in which the
 * arrow keys move the focus.
 */
import { Clock, Smile } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import {
  DEFAULT_EMOJIS,
  keepRecentEmoji,
  mostUsedEmojis,
  QUICK_REACTION_EMOJIS,
  readRecentEmojis,
} from "./emojis.ts";

export interface IMEmojiPickerProps {
  onPick: (emoji: string) => void;
  className?: string;
  /** "compact" has the usual reactions alone. */
  variant?: "compact" | "full";
}

export function IMEmojiPicker({ onPick, className, variant = "compact" }: IMEmojiPickerProps) {
  const { t } = useTranslation("kivchat");
  // The function itself is passed, not its result, so React reads the storage on mounting and not
  // with each drawing.
  const [recent, setRecent] = useState(readRecentEmojis);
  // The recent emojis show on both tabs; "recent" merely hides the standard ones.
  const [tab, setTab] = useState<"recent" | "default">("default");
  const pick = (emoji: string) => {
    // This writes to the storage and returns the new list, so the row of recent emojis changes at
    // once while the picker stays open.
    setRecent(keepRecentEmoji(recent, emoji));
    onPick(emoji);
  };
  // Returns only after the hooks above, which have to run in the same order if the variant
  // changes. The 32 reactions fill four rows of eight.
  if (variant === "compact")
    return <Emojis emojis={QUICK_REACTION_EMOJIS} onPick={pick} columns={8} className={className} />;

  const mostUsed = t("emojiMostUsed", "最近使用");
  const standard = t("emojiDefault", "默认表情");
  return (
    <div className={className}>
      <div className="max-h-64 overflow-y-auto px-2 pt-1 pb-2">
        <Section title={mostUsed} emojis={mostUsedEmojis(recent)} onPick={pick} />
        {tab === "default" && <Section title={standard} emojis={DEFAULT_EMOJIS} onPick={pick} />}
      </div>
      <div className="flex gap-1 border-t border-line p-1">
        <IconButton size="small" label={mostUsed} pressed={tab === "recent"} onClick={() => setTab("recent")}>
          <Clock size={14} />
        </IconButton>
        <IconButton
          size="small"
          label={standard}
          pressed={tab === "default"}
          onClick={() => setTab("default")}
        >
          <Smile size={14} />
        </IconButton>
      </div>
    </div>
  );
}

interface SectionProps {
  title: string;
  emojis: readonly string[];
  onPick: (emoji: string) => void;
}

/**
 * What remains beside the title is just what the grid needs. Nine columns match the nine emojis
 * that the recent list is filled up to, so they make one full row.
 */
function Section({ title, ...rest }: SectionProps) {
  return (
    <section aria-label={title}>
      <h3 className="flex h-6 items-center text-xs font-semibold text-muted">{title}</h3>
      <Emojis {...rest} columns={9} className="text-lg" />
    </section>
  );
}

interface EmojisProps extends Omit<SectionProps, "title"> {
  /**
   * Only widths for which the grid has a class name; the arrow keys count by the same number, so a
   * new width needs its class as well.
   */
  columns: 8 | 9;
  className?: string | undefined;
}

/**
 * Only the first button can be reached with Tab, the others by the arrow keys; otherwise a
 * keyboard user would step through dozens of them. The emoji is the key, so a list mustn't hold
 * one twice.
 */
function Emojis({ emojis, onPick, columns, className }: EmojisProps) {
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the arrow keys go from one of its buttons to the next
    <div
      className={cx("grid", columns === 8 ? "grid-cols-8" : "grid-cols-9", className)}
      onKeyDown={(event) => moveFocusByArrows(event, "button", columns)}
    >
      {emojis.map((emoji, place) => (
        <button
          key={emoji}
          type="button"
          aria-label={emoji}
          tabIndex={place === 0 ? 0 : -1}
          onClick={() => onPick(emoji)}
          className="flex aspect-square items-center justify-center rounded-control hover:bg-hover"
        >
          {emoji}
        </button>
      ))}
    </div>
  );
}
