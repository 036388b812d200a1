import { IMMessageBody } from "../list/messageBody.tsx";
import { useRecalledWords } from "../list/recalled.ts";
import { IMTime } from "../list/time.tsx";
import type { IMMessage } from "../model/messages.ts";
import { IMAvatar } from "../people/avatar.tsx";

export function ReplyThreadItem({ message, isRoot = false }: { message: IMMessage; isRoot?: boolean }) {
  const { sender_id, sender_type, sender_avatar, created_at } = message;
  const name = message.sender_name || sender_id;
  return (
    <article aria-label={name} className={isRoot ? "flex gap-2 border-b border-line pb-4" : "flex gap-2"}>
      <IMAvatar
        name={name}
        seed={sender_id}
        imageUrl={sender_avatar}
        isAgent={sender_type === "agent"}
        size={24}
      />
      <div className="min-w-0 flex-1">
        <header className="flex items-baseline gap-2">
          <strong className="truncate font-semibold">{name}</strong>
          <IMTime iso={created_at} />
        </header>
        {message.is_deleted ? (
          <Recalled message={message} />
        ) : (
          <IMMessageBody message={message} isMine={false} />
        )}
      </div>
    </article>
  );
}

const Recalled = ({ message }: { message: IMMessage }) => (
  <p className="text-sm text-faint">{useRecalledWords(message)}</p>
);
