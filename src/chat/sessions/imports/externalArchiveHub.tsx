/*
 * Lists the archives of one organization, filters them by typed words, and lets the person open,
 * send or delete each one. The list, the empty states and the filter field are worked out from the
 * query's data on each render; the hub itself holds just the words and the archive waiting for
 * confirmation. A row passes its delete press up, the hub asks first, and only then has the host
 * delete the archive and bumps the shared index store.
 */
import { Search, Send, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ExternalArchiveRef } from "#protocol/host/import.ts";
import { hasAll, termsOf } from "#protocol/search/terms.ts";
import { norvane } from "#src/bridge/host.ts";
import { failureText } from "#src/services/failureText.ts";
import { useExternalArchiveIndexStore } from "#src/spaces/useExternalArchiveIndexStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Input } from "#src/ui/input.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { PanelLoadingState } from "#src/ui/skeleton.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { toast } from "#src/ui/toast.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";
import { canSendHistory, sendHistory } from "../sentHistory.ts";
import { openExternalArchiveAsConversation } from "./openExternalArchiveAsConversation.ts";
import { useExternalArchives } from "./queries.ts";
import { externalSourceLabel } from "./sourceLabels.ts";

/**
 * Handed to the virtual list as the height of a row, so it has to agree with what ArchiveRow
 * renders: two truncated lines of text and the vertical padding. Change one together with the
 * other.
 */
const ROW_PX = 52;
/** How many are seen at a glance. */
const FEW = 10;

/** What came from other programs. A press goes on with it in a task. */
export function ExternalArchiveHub({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation(["import", "common"]);
  const { data, error, refetch } = useExternalArchives(organizationId);
  // The archive whose deletion is being asked about; null keeps the dialog closed. A press in the
  // row only sets this, and nothing is removed before the dialog is confirmed.
  const [deleted, setDeleted] = useState<ExternalArchiveRef | null>(null);
  const [words, setWords] = useState("");
  const terms = termsOf(words);
  // Title and cwd are searched as one text, so one word may match the title and another the
  // folder. Before data arrives this is empty too, which is why the markup looks at data before it
  // says that nothing matches.
  const shown = data?.filter(({ title, cwd }) => hasAll(`${title} ${cwd}`, terms)) ?? [];
  // Program and session id together name an archive, as in the list's keys, since two programs
  // could use the same id.
  const remove = async ({ source, sourceSessionId }: ExternalArchiveRef) => {
    try {
      await norvane()?.import?.deleteArchive?.({ organizationId, source, sourceSessionId });
    } catch (failure) {
      toast.error(failureText(failure, t("conversations.deleteFailed", "删除失败，请重试")));
      // Thrown on after the toast so that the promise given to the dialog rejects and a failed
      // deletion doesn't pass for a finished one. It also keeps the bump below from running.
      throw failure;
    }
    // Comes after the await, so that whoever follows this store isn't told before the host has
    // finished.
    useExternalArchiveIndexStore.getState().bump();
  };
  // The filter field appears with more than FEW archives, and stays as long as it holds words: 11
  // archives show it, 10 don't, but if a deletion brings 11 down to 10 while a word is typed, the
  // field remains and the word can still be cleared.
  return (
    <div className="mx-auto w-full max-w-190 px-5 py-6">
      {error && (
        <LoadFailure
          title={failureText(error, t("conversations.listFailed", "外部历史没有加载出来"))}
          onRetry={refetch}
        />
      )}
      {!data && !error && <PanelLoadingState />}
      {data?.length === 0 && (
        <EmptyState
          className="py-10"
          icon="inbox"
          title={t("conversations.noHistory", "还没有外部历史")}
          description={t("conversations.noHistoryHint", "从其他工具导入的对话会出现在这里。")}
        />
      )}
      {data && (data.length > FEW || words) && (
        <div className="pb-3">
          <Input
            icon={<Search />}
            value={words}
            onChange={({ target }) => setWords(target.value)}
            placeholder={t("conversations.filter", "搜索目录或对话")}
            aria-label={t("conversations.filter", "搜索目录或对话")}
          />
        </div>
      )}
      {data && data.length > 0 && shown.length === 0 && (
        <EmptyState className="py-10" icon="search" title={t("conversations.noMatch", "无匹配对话")} />
      )}
      {shown.length > 0 && (
        <VirtualList
          inPage
          items={shown}
          keyOf={({ source, sourceSessionId }) => `${source}:${sourceSessionId}`}
          rowHeight={ROW_PX}
          role="list"
          aria-label={t("sidebar:primaryNav.externalHistory", "外部历史")}
          className="rounded-sheet border border-line"
        >
          {(archive) => (
            <ArchiveRow
              archive={archive}
              onOpen={() => openExternalArchiveAsConversation(organizationId, archive)}
              onDelete={() => setDeleted(archive)}
              organizationId={organizationId}
            />
          )}
        </VirtualList>
      )}
      <ConfirmDialog
        open={deleted !== null}
        onOpenChange={(isOpen) => !isOpen && setDeleted(null)}
        variant="destructive"
        title={t("conversations.deleteTitle", "从本机删除这条外部历史？")}
        description={t("conversations.deleteHint", "原工具中的对话不受影响。")}
        confirmText={t("common:delete")}
        onConfirm={() => deleted && remove(deleted)}
      />
    </div>
  );
}

interface ArchiveRowProps {
  archive: ExternalArchiveRef;
  /**
   * The row awaits this to know how long its button stays disabled, so it should resolve only when
   * the opening is over.
   */
  onOpen: () => Promise<void>;
  onDelete: () => void;
  organizationId: string;
}

function ArchiveRow({ archive, onOpen, onDelete, organizationId }: ArchiveRowProps) {
  const { t, i18n } = useTranslation(["import", "common"]);
  const [isOpening, setOpening] = useState(false);
  // Selects the name rather than the space, so other changes to the spaces don't render the row
  // again. It is undefined when no space has the archive's workspaceId.
  const workspace = useSpaceStore((state) => state.spaces.find(({ id }) => id === archive.workspaceId)?.name);
  // The button is disabled while the opening runs, so a second press can't start it twice.
  const open = async () => {
    setOpening(true);
    await onOpen();
    setOpening(false);
  };
  // An archive without a title goes by its program's label, and the same text is handed on when
  // the history is sent.
  const title = archive.title || externalSourceLabel(archive.source);
  // Empty parts are filtered out before the line is joined, so an archive without a known
  // workspace shows its source, message count and time with no doubled separator.
  const about = [
    externalSourceLabel(archive.source),
    workspace,
    t("conversations.messages", { count: archive.messageCount, defaultValue: "{{count}} 条消息" }),
    formatMoment(archive.updatedAt, i18n.language),
  ];
  return (
    <div className="flex items-center gap-3 px-4 py-2">
      <button
        type="button"
        title={archive.cwd}
        disabled={isOpening}
        onClick={() => void open()}
        className="min-w-0 flex-1 rounded-control text-left hover:underline"
      >
        <span className="block truncate">{title}</span>
        <span className="block truncate text-sm text-muted">{about.filter(Boolean).join(" · ")}</span>
      </button>
      {canSendHistory(archive) && (
        <IconButton
          label={t("conversations.send", "发送给联系人或群组")}
          onClick={() => sendHistory(organizationId, archive, title)}
        >
          <Send size={16} />
        </IconButton>
      )}
      <IconButton label={t("common:delete")} onClick={onDelete}>
        <Trash2 size={16} />
      </IconButton>
    </div>
  );
}
