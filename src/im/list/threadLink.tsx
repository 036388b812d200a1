/*
 * Draws the button below an answered message that opens its thread: a few faces, the number of
 * answers and the time of the last one. Number and time come with the message itself, while the
 * faces are gathered from the conversation's messages in the store, so there may be fewer faces
 * than people who answered.
 */
import { use } from "react";
import { useTranslation } from "react-i18next";
import { useShallow } from "zustand/react/shallow";
import type { IMMessage } from "../model/messages.ts";
import { MessageHandlersContext } from "../panel/handlers.ts";
import { IMAvatar } from "../people/avatar.tsx";
import { useIMStore } from "../useIMStore.ts";
import { useIMTime } from "./time.tsx";

const MOST_FACES = 3;

/** The way to all answers, below a message that others have answered. Most have none, and cost nothing here. */
export const ThreadLink = ({ message }: { message: IMMessage }) =>
  message.reply_count > 0 && <Answers message={message} />;

/**
 * Apart from ThreadLink so that its hooks, the store subscription among them, run just for
 * messages with answers.
 */
function Answers({ message }: { message: IMMessage }) {
  const { t } = useTranslation("kivchat");
  const { onOpenReplyThread } = use(MessageHandlersContext);
  const { reply_count: count, last_reply_at: last } = message;
  const people = useRepliers(message);
  // A hook can't be skipped, so a missing time goes in as empty text; the check on `last` below
  // keeps the result off the screen.
  const time = useIMTime(last ?? "");
  return (
    <button
      type="button"
      onClick={() => onOpenReplyThread(message)}
      className="mt-1.5 flex w-fit items-center gap-2 rounded-control text-sm"
    >
      <span className="flex gap-0.5">
        {people.map(({ sender_id, sender_name, sender_avatar, sender_type }) => (
          <IMAvatar
            key={sender_id}
            name={sender_name}
            seed={sender_id}
            imageUrl={sender_avatar}
            isAgent={sender_type === "agent"}
            size={20}
          />
        ))}
      </span>
      <span className="underline decoration-mark underline-offset-2 hover:decoration-2">
        {t("replyThread.count", { count })}
      </span>
      {last && <span className="text-xs text-faint">{t("replyThread.last", "最近 {{time}}", { time })}</span>}
    </button>
  );
}

/** Who has answered in a thread, as far as the answers have loaded. */
function useRepliers({ conversation_id, metadata }: IMMessage): readonly IMMessage[] {
  // The selector builds a new array on each call. Shallow comparison keeps the previous one while
  // it holds the same messages; without it each change in the store would count as a new result.
  return useIMStore(
    useShallow(({ messages }) => {
      // One message per sender, in the order of their first answers: senders a, b, a, c, d give
      // the faces a, b, c.
      const first = new Map<string, IMMessage>();
      for (const other of messages[conversation_id] ?? [])
        if (other.reply_to_ref === metadata.message_ref && !first.has(other.sender_id))
          first.set(other.sender_id, other);
      return [...first.values()].slice(0, MOST_FACES);
    }),
  );
}
