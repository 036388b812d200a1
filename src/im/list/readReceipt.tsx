/*
 * Tells the sender how far a message has been read. A direct conversation gets a plain word; a
 * group gets a button with the count, which opens the lists of readers and others. Small groups
 * count from the receipt in the message, large ones from a query. That query shares its cache
 * entry with the opened lists, so what the lists fetch also corrects the count on the button.
 */
import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { IM, IM_LIMITS, type ReceiptPerson } from "#protocol/api/im.ts";
import { apiService } from "#src/services/api.ts";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { type IMConversation, isGroup } from "../model/conversations.ts";
import type { IMMessage } from "../model/messages.ts";
import { IMAvatar } from "../people/avatar.tsx";
import { useOfConversation } from "../useConversations.ts";

/**
 * The limit itself still belongs to the small groups.
 */
const isLarge = ({ member_count: count }: IMConversation) => count > IM_LIMITS.quietGroup;

/** Says below one's own message whether it was read, in groups by how many and by whom. */
export function ReadReceipt({ message }: { message: IMMessage }) {
  const { t } = useTranslation("kivchat");
  const isInGroup = useOfConversation(message.conversation_id, isGroup);
  const isQuiet = useOfConversation(message.conversation_id, isLarge);
  const { read_receipt: receipt } = message;
  // The hooks stand above this return because React needs them called in the same order on each
  // render. Without recipients there is nobody to report on.
  if (!receipt || receipt.recipient_count === 0) return null;
  if (!isInGroup) return receipt.read_count > 0 ? t("read", "已读") : t("notRead", "未读");
  return (
    <Popover>
      <PopoverTrigger>
        <button type="button" className="rounded-control hover:text-foreground hover:underline">
          {isQuiet ? <FreshCount message={message} /> : <Count {...receipt} />}
        </button>
      </PopoverTrigger>
      <PopoverContent align="end" className="max-h-80 w-60 overflow-y-auto p-3">
        <Readers message={message} />
      </PopoverContent>
    </Popover>
  );
}

/**
 * With 5 recipients, 0 read gives "not read", 3 gives "3/5" and 5 gives "read". `>=` also covers a
 * count above the total.
 */
function Count({ read_count: read, recipient_count: total }: NonNullable<IMMessage["read_receipt"]>) {
  const { t } = useTranslation("kivchat");
  if (read === 0) return t("notRead", "未读");
  return read >= total
    ? t("read", "已读")
    : t("readReceiptSummary", "已读 {{read}}/{{total}}", { read, total });
}

/**
 * The key holds conversation and message but not `isPressed`, so both callers share one result.
 * `Infinity` lets rows that come into sight again reuse it; 0 makes the opened list ask anew when
 * it mounts, while the result already there stays on show.
 */
const useReceipts = ({ conversation_id: conversationId, id }: IMMessage, isPressed: boolean) =>
  useQuery({
    queryKey: ["im-receipts", conversationId, id],
    queryFn: () => apiService.call(IM.RECEIPTS(conversationId, String(id))),
    staleTime: isPressed ? 0 : Infinity,
  });

/** Asks when the row comes into sight how many have read: in large groups nobody hears of each reader. */
function FreshCount({ message }: { message: IMMessage }) {
  const { data } = useReceipts(message, false);
  // Until an answer is there, and if the first request fails, the receipt in the message serves.
  // It is present, as `ReadReceipt` has returned already without one.
  if (!data) return <Count {...message.read_receipt!} />;
  const { readers, unreaders } = data;
  // The total is taken from both lists, so the two numbers come from one answer.
  return <Count read_count={readers.length} recipient_count={readers.length + unreaders.length} />;
}

function Readers({ message }: { message: IMMessage }) {
  const { t } = useTranslation("kivchat");
  const { data } = useReceipts(message, true);
  if (!data) return <Spinner label={t("loading", "加载中…")} />;
  return (
    <div className="grid gap-3">
      <People title={t("read", "已读")} people={data.readers} />
      <People title={t("notRead", "未读")} people={data.unreaders} />
    </div>
  );
}

/**
 * An empty group leaves out its heading too, so a message that everybody has read shows a single
 * section.
 */
function People({ title, people }: { title: string; people: readonly ReceiptPerson[] }) {
  if (people.length === 0) return null;
  return (
    <section aria-label={title}>
      <h3 className="text-xs font-semibold text-muted">
        {title} {people.length}
      </h3>
      <ul>
        {people.map(({ user_id: id, nickname, avatar }) => (
          <li key={id} className="flex h-7 items-center gap-2">
            <IMAvatar name={nickname} seed={id} imageUrl={avatar} size={20} className="self-center" />
            <span className="truncate">{nickname}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}
