/*
 * Draws the history of a conversation's files or documents from entries that are already loaded,
 * grouped and sorted. The kind picks the row: file rows ask for their availability and let it
 * decide what can be opened or downloaded, while document rows open their card. Both end in the
 * same HistoryRow, which knows nothing of kinds and only lays out what it is given. The list also
 * passes its messages down to the file rows, so that a picture opens among its neighbours.
 */
import { Download, FileText, ImageOff, Table2 } from "lucide-react";
import { type ReactNode, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { useDisplayNames } from "#src/accounts/userProfileCache.ts";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { formatFileSize } from "#src/services/fileSize.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { openCard, resourceOfCard } from "../actions/openLink.ts";
import { IMTime } from "../list/time.tsx";
import { getIMMessageKey, type IMMessage } from "../model/messages.ts";
import { useAvailability } from "./availability.ts";
import { downloadIMAttachment } from "./fileEntries.tsx";
import { FileMenu } from "./fileMenu.tsx";
import type { AssetKind, HistoryEntry } from "./kinds.ts";
import { openIMAttachmentPreview } from "./openAttachment.ts";
import { Thumbnail } from "./thumbnail.tsx";
import type { ConversationAssets } from "./useConversationAssets.ts";

interface FilteredHistoryListProps {
  assets: ConversationAssets;
  /**
   * Must be the kind that `assets` was loaded with: it picks the row, and a document row reads the
   * message's card without testing for one.
   */
  kind: AssetKind;
  emptyLabel: string;
}

/** What was given in a conversation, newest first. */
export function FilteredHistoryList({ assets, kind, emptyLabel }: FilteredHistoryListProps) {
  const { t } = useTranslation("kivchat");
  const { entries, isLoading, hasMore, loadMore, error } = assets;
  const names = useSenderNames(entries);
  // Entries run newest first, but the preview takes its pictures oldest first: 9, 7, 4 becomes 4,
  // 7, 9. toReversed copies, so the entries keep their order.
  const pictures = useMemo(() => entries.map(({ message }) => message).toReversed(), [entries]);
  // Stands under the list and also in the empty state: a loaded page can end up without entries
  // when its messages have been recalled since, and older ones may still follow.
  const more = hasMore && (
    <Button loading={isLoading} onClick={() => void loadMore()} className="mt-3 self-center">
      {t("contentListLoadMore", "加载更多")}
    </Button>
  );
  // A failure fills the place only while there is nothing to show. With entries at hand the list
  // stays, and the button under it tries again.
  if (entries.length === 0 && error)
    return <LoadFailure title={t("loadMessagesFailed", "加载消息失败")} onRetry={loadMore} />;
  if (entries.length === 0)
    return isLoading ? (
      <Spinner size={20} late className="m-auto text-muted" />
    ) : (
      <EmptyState
        className="m-auto"
        icon={kind === "files" ? "file" : <FileText size={28} strokeWidth={1.5} aria-hidden />}
        title={emptyLabel}
        action={more}
      />
    );
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="mx-auto flex w-full max-w-190 flex-col px-5 py-4">
        <ul className="divide-y divide-line overflow-hidden rounded-card border border-line">
          {entries.map((entry) => {
            const { message } = entry;
            const sender = names(message);
            return (
              <li key={getIMMessageKey(message)}>
                {kind === "files" ? (
                  <HistoryFileRow message={message} sender={sender} around={pictures} />
                ) : (
                  <HistoryDocumentRow entry={entry} sender={sender} />
                )}
              </li>
            );
          })}
        </ul>
        {more}
      </div>
    </div>
  );
}

/**
 * Returns a function that names a message's sender. The ids of people are collected from all
 * entries and looked up together, each once: five messages from two people ask for two names.
 */
function useSenderNames(entries: readonly HistoryEntry[]): (message: IMMessage) => string {
  const { t } = useTranslation("kivchat");
  const people = useMemo(
    () => [
      ...new Set(
        entries.flatMap(({ message }) =>
          message.sender_type === "user" && message.sender_id ? message.sender_id : [],
        ),
      ),
    ],
    [entries],
  );
  const names = useDisplayNames(people);
  // An agent goes by the name in its message, or else a general label. For a person the looked-up
  // name comes first, then the one in the message, then the start of the id: "a1b2c3d4e5f6" shows
  // as "a1b2c3d4". Empty names are passed over too, because of `||`.
  return ({ sender_type, sender_id, sender_name }) =>
    sender_type === "agent"
      ? sender_name || t("aiAssistant", "AI")
      : names[sender_id] || sender_name || sender_id.slice(0, 8);
}

function HistoryDocumentRow({
  entry: { message, duplicateCount },
  sender,
}: {
  entry: HistoryEntry;
  sender: string;
}) {
  const { t } = useTranslation("kivchat");
  // The card is there because the "documents" kind admits only messages whose card is a document
  // or a table.
  const card = message.metadata.card!;
  const { type, id, name } = resourceOfCard(card);
  // This is the type of the resource, not the card's own, which kinds.ts compares with "table".
  const isTable = type === "kivdata";
  const kind = isTable ? t("contentListTable", "表格") : t("contentListDocument", "文档");
  // The count shows from the second sending on. Without an id there is nothing to open, so the row
  // gets no `open` and its button is disabled.
  return (
    <HistoryRow
      leading={isTable ? <Table2 size={16} /> : <FileText size={16} />}
      name={name || kind}
      badge={kind}
      facts={duplicateCount > 1 && t("contentListShareCount", "分享 {{count}} 次", { count: duplicateCount })}
      sender={sender}
      message={message}
      open={id ? () => openCard(card, message) : undefined}
    />
  );
}

interface HistoryFileRowProps {
  message: IMMessage;
  sender: string;
  /** The messages around it, the oldest first: the pictures among them show with this one. */
  around: readonly IMMessage[];
}

function HistoryFileRow({ message, sender, around }: HistoryFileRowProps) {
  const { t } = useTranslation("kivchat");
  // Reading the status also asks for the check once the row is mounted. Until something is known
  // the row counts as "checking", with opening and downloading disabled.
  const { status = "checking" } = useAvailability(message) ?? {};
  const [isDownloading, setDownloading] = useState(false);
  const { file_name, file_size: size = 0 } = message.metadata;
  const isPicture = message.message_type === MESSAGE_TYPE.IMAGE;
  const isGone = status === "unavailable";
  const name = file_name || t("unknown", "未知文件");
  // `finally` ends the loading state also when the download fails or stops for want of an address,
  // so that the button can be used again.
  const download = async () => {
    setDownloading(true);
    await downloadIMAttachment(message).finally(() => setDownloading(false));
  };
  return (
    <FileMenu message={message}>
      <HistoryRow
        leading={
          isGone ? (
            <ImageOff size={16} />
          ) : isPicture ? (
            <Thumbnail message={message} />
          ) : (
            <FileIcon name={name} />
          )
        }
        name={name}
        badge={isPicture ? t("contentListImage", "图片") : t("contentListFile", "文件")}
        facts={
          isGone
            ? t("fileUnavailable", "文件不可用")
            : status === "checking"
              ? t("fileChecking", "正在检查文件…")
              : formatFileSize(size)
        }
        isGone={isGone}
        sender={sender}
        message={message}
        open={status === "available" ? () => openIMAttachmentPreview(message, around) : undefined}
        action={
          <IconButton
            label={t("download", "下载")}
            loading={isDownloading}
            disabled={status !== "available"}
            onClick={() => void download()}
          >
            <Download size={16} />
          </IconButton>
        }
      />
    </FileMenu>
  );
}

interface HistoryRowProps {
  leading: ReactNode;
  name: string;
  badge: string;
  /**
   * Anything falsy leaves out the text together with the dot that follows it.
   */
  facts: ReactNode;
  /**
   * Mutes the name and shows the facts in the danger colour; it doesn't disable opening, which
   * depends on `open` alone.
   */
  isGone?: boolean;
  sender: string;
  message: IMMessage;
  /** Opens the file; missing while there is nothing to open. */
  open: (() => void) | undefined;
  action?: ReactNode;
}

function HistoryRow(props: HistoryRowProps) {
  const { t } = useTranslation("kivchat");
  const { leading, name, badge, facts, isGone = false, sender, message, open, action } = props;
  // The name is the row's real button, and its `after:` layer stretches over the whole row, so a
  // click anywhere opens it. That needs `relative` here and on no element between. The action is
  // raised by `z-1`, or the layer would take its clicks.
  return (
    <div className={cx("relative flex items-center gap-3 px-3 py-2", open && "hover:bg-hover")}>
      <span className="flex size-8 shrink-0 items-center justify-center overflow-hidden rounded-control bg-sunken text-muted">
        {leading}
      </span>
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2">
          <button
            type="button"
            disabled={!open}
            onClick={open}
            title={name}
            className={cx(
              "truncate text-left outline-none after:absolute after:inset-0 focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-ring",
              isGone && "text-muted",
            )}
          >
            {name}
          </button>
          <Badge>{badge}</Badge>
        </p>
        <p className="truncate text-xs text-faint">
          {facts && <span className={cx(isGone && "text-danger")}>{facts} · </span>}
          {t("contentListSentBy", "由 {{name}} 发送", { name: sender })} · <IMTime iso={message.created_at} />
        </p>
      </div>
      {action && <span className="relative z-1">{action}</span>}
    </div>
  );
}
