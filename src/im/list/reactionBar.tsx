/*
 * Shows a message's reactions as a row of toggle buttons, each with its count and a tooltip naming
 * some of the people behind it. The bar picks the emojis worth showing, and each button works out
 * its own count, names and pressed state from the same message. A press hands message and emoji to
 * `toggleReaction`; no state is kept here, so the buttons change when the message does.
 */
import { ThumbsUp } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useDisplayNames } from "#src/accounts/userProfileCache.ts";
import { listed } from "#src/services/phrases.ts";
import { cx } from "#src/ui/className.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { toggleReaction } from "../actions/toggleReaction.ts";
import { type IMMessage } from "../model/messages.ts";

/** The reactions below a message: a press adds one's own, or takes it back. */
export function IMReactionBar({ message }: { message: IMMessage }) {
  // The emojis come from the keys of `reactions`, so one that has just an entry in
  // `reaction_counts` doesn't show. Those counted down to zero drop out.
  const emojis = Object.keys(message.reactions).filter((emoji) => countOf(message, emoji) > 0);
  return emojis.length > 0 && <Reactions message={message} emojis={emojis} />;
}

function Reactions({ message, emojis }: { message: IMMessage; emojis: readonly string[] }) {
  const { t } = useTranslation("kivchat");
  return (
    <div role="group" aria-label={t("reactions", "表情回应")} className="mt-1 flex flex-wrap gap-1">
      {emojis.map((emoji) => (
        <Reaction key={emoji} message={message} emoji={emoji} />
      ))}
    </div>
  );
}

/**
 * The explicit count wins over the length of the list, even when it is 0, since `??` passes over
 * null and undefined alone.
 */
const countOf = ({ reactions, reaction_counts }: IMMessage, emoji: string) =>
  reaction_counts[emoji] ?? reactions[emoji]?.length ?? 0;

/** How many names say who set a reaction. */
const NAMED = 10;

function Reaction({ message, emoji }: { message: IMMessage; emoji: string }) {
  const people = message.reactions[emoji] ?? [];
  const names = useDisplayNames(people.slice(0, NAMED));
  // This looks through the whole list, not just the first ten, so one's own reaction counts
  // however late it was set.
  const isMine = useAuthStore((state) => people.includes(state.user?.id ?? ""));
  const count = countOf(message, emoji);
  // Whoever isn't named goes into the remainder: with a count of 14 and 10 names the tooltip ends
  // in "+4", with 8 names in "+6".
  const others = count - Object.keys(names).length;
  return (
    <Tooltip content={listed(Object.values(names)) + (others > 0 ? ` +${others}` : "")}>
      <button
        type="button"
        aria-pressed={isMine}
        onClick={() => void toggleReaction(message, emoji)}
        className={cx(
          "flex h-5.5 items-center gap-1 rounded-full border px-2 text-xs tabular-nums hover:bg-hover",
          isMine ? "border-muted" : "border-line",
        )}
      >
        <EmojiSign emoji={emoji} />
        {count}
      </button>
    </Tooltip>
  );
}

/** An emoji as it is drawn; the usual one looks like the button that gives it. */
const EmojiSign = ({ emoji }: { emoji: string }) =>
  emoji === "👍" ? (
    <ThumbsUp size={12} role="img" aria-label={emoji} />
  ) : (
    <span className="text-sm">{emoji}</span>
  );
