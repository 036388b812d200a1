/*
 * Draws one row of a conversation: first the day line and the line for new messages where the row
 * asks for them, then a system line, one's own messages or those of others. The system check comes
 * first, so `isMine` has no say there. The row component is memoized and compares its props
 * shallowly, so a row object that `buildRows` carries over spares the redraw; a changed row must
 * therefore be a new object. Both sides hand their messages to `Items`.
 */
import { memo, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { useAvatar, useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { cx } from "#src/ui/className.ts";
import type { IMMessage } from "../model/messages.ts";
import { IMAgentOwnerBadge, IMAvatar } from "../people/avatar.tsx";
import { MessageItem, MessageMarks } from "./messageItem.tsx";
import { ReadReceipt } from "./readReceipt.tsx";
import type { IMRow } from "./rows.ts";
import { SystemLine } from "./systemLine.tsx";
import { IMTime, useIMTime } from "./time.tsx";
import { useAgentMember } from "./useAgentMember.ts";

interface IMMessageRowProps {
  row: IMRow;
  isMine: boolean;
  /** Whether somebody may still write here. */
  canWrite: boolean;
}

/** A message in its row. One's own words stand to the right, those of others below their name. */
export const IMMessageRow = memo(function IMMessageRow({ row, isMine, canWrite }: IMMessageRowProps) {
  // The cast holds because `buildRows` starts each row with one message and only appends to it.
  // The first one dates the day line.
  const [message] = row.messages as readonly [IMMessage];
  return (
    <>
      {row.startsDay && <Day time={message.created_at} />}
      {row.startsNew && <NewLine />}
      {row.isSystem ? (
        <SystemLine message={message} />
      ) : isMine ? (
        <OwnMessages row={row} canWrite={canWrite} />
      ) : (
        <OthersMessages row={row} canWrite={canWrite} />
      )}
    </>
  );
});

/**
 * Growing pseudo-elements on either side of the text draw the rule, so its users add just the
 * colours.
 */
const LINE =
  "flex items-center gap-3 pb-4 text-xs before:h-px before:flex-1 after:h-px after:flex-1 before:content-[''] after:content-['']";

function Day({ time }: { time: string }) {
  return <div className={cx(LINE, "text-faint before:bg-line after:bg-line")}>{useIMTime(time, "day")}</div>;
}

function NewLine() {
  const { t } = useTranslation("kivchat");
  return (
    <div className={cx(LINE, "text-primary before:bg-mark after:bg-mark")}>{t("newMessages", "新消息")}</div>
  );
}

type RowProps = Omit<IMMessageRowProps, "isMine">;

/**
 * The small line below speaks for the last message alone. It is left out when that one has failed,
 * and when the same person goes on below, unless the message is still optimistic: then it says
 * even in a continued row that it is being sent, or that the disk is full.
 */
function OwnMessages({ row, canWrite }: RowProps) {
  const { t } = useTranslation(["kivchat", "common"]);
  const last = row.messages.at(-1)!;
  return (
    <article aria-label={t("you", "你")} className="flex flex-col items-end gap-0.5 pl-12 sm:pl-22">
      <Items row={row} isMine canWrite={canWrite} />
      {!last._failed && (!row.isContinued || last._optimistic) && (
        <p className="flex items-center gap-1.5 text-xs text-faint tabular-nums">
          <MessageMarks message={last} />
          {!last._optimistic ? (
            <IMTime iso={last.created_at} format="time" />
          ) : last._failure === "DISK_FULL" ? (
            t("common:apiErrors.DISK_FULL", "磁盘已满，请腾出空间后重试")
          ) : (
            t("sending", "发送中…")
          )}
          {!last._optimistic && !last.is_deleted && <ReadReceipt message={last} />}
        </p>
      )}
    </article>
  );
}

/**
 * Files that share a row have one sender, so the first message gives name, picture and time for
 * all of them. Where the row continues, an empty column stands in for the picture to keep the text
 * aligned, and the marks move below the messages because the header that held them is gone.
 */
function OthersMessages({ row, canWrite }: RowProps) {
  const [message] = row.messages as readonly [IMMessage];
  const { sender_id: senderId, sender_type } = message;
  const isAgent = sender_type === "agent";
  // Profiles are asked for people alone; for an agent the name and picture come from the message
  // itself.
  useEffect(() => {
    if (!isAgent) useUserProfileCache.getState().ensureProfiles([senderId]);
  }, [isAgent, senderId]);
  const picture = useAvatar(isAgent ? null : senderId);
  const nickname = useUserProfileCache(({ profiles }) => profiles[senderId]?.nickname);
  // `||` passes over empty strings as well as missing values. For an agent the first term is
  // false, so a sender id "agent-12345" without a sender name shows as "agent-12".
  const name = (!isAgent && nickname) || message.sender_name || senderId.slice(0, 8);
  return (
    <article aria-label={name} className="flex gap-2">
      {row.continues ? (
        <span className="w-8 shrink-0" />
      ) : (
        <IMAvatar
          name={name}
          seed={senderId}
          imageUrl={picture || message.sender_avatar}
          isAgent={isAgent}
          className="mt-0.5"
        />
      )}
      <div className="min-w-0 flex-1">
        {!row.continues && (
          <header className="flex items-baseline gap-2">
            <strong className="truncate font-semibold">{name}</strong>
            {isAgent && <Owner message={message} />}
            <span className="flex shrink-0 items-center gap-1.5 text-xs text-faint tabular-nums">
              <IMTime iso={message.created_at} format="time" />
              <MessageMarks message={message} />
            </span>
          </header>
        )}
        <Items row={row} isMine={false} canWrite={canWrite} />
        {row.continues && (
          <p className="flex items-center gap-1.5 text-xs text-faint empty:hidden">
            <MessageMarks message={message} />
          </p>
        )}
      </div>
    </article>
  );
}

function Items({ row, ...rest }: IMMessageRowProps) {
  const items = row.messages.map((message) => (
    <MessageItem key={message.metadata.message_ref} message={message} {...rest} />
  ));
  // The flex box is needed just for files beside each other; a single message stands directly in
  // its parent.
  if (items.length === 1) return items;
  return <div className={cx("flex flex-wrap items-end gap-2", rest.isMine && "justify-end")}>{items}</div>;
}

function Owner({ message }: { message: IMMessage }) {
  const owner = useAgentMember(message)?.owner_display_name;
  return owner ? <IMAgentOwnerBadge ownerName={owner} /> : null;
}
