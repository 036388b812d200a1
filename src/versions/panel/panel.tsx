/*
 * Draws the version history of one resource: a list to pick from, a preview of the picked version
 * and a footer that restores it. `useVersions` loads the list page by page for the chosen filter,
 * and the selection is derived from the loaded pages at each draw. Changes and restores go through
 * `source`, after which the list is fetched again. `Version` draws the preview and the
 * conversations behind it, and a click there comes back through `onViewConversation`.
 */
import { useInfiniteQuery } from "@tanstack/react-query";
import { MessageSquareText } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { UpdateVersionRequest, VersionRecord } from "#protocol/api/version.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { toast } from "#src/ui/toast.tsx";
import { navigateToConversationFromVersionPanel } from "../navigateToConversation.ts";
import { useVersionPanelLabels, type VersionPanelLabels } from "../versionLabels.ts";
import { editorsOf } from "../versionNames.ts";
import { CHAT_API_BASE } from "../versionRequests.ts";
import type { VersionCursor, VersionSource } from "../versionSource.ts";
import { ConversationCard } from "./conversationSegment.tsx";
import { SubTaskConversationSegment } from "./subTaskConversationSegment.tsx";
import { VersionList } from "./versionList.tsx";
import { VersionPanelLayout } from "./versionPanelLayout.tsx";

export interface VersionPanelProps {
  /**
   * Without `update` the list gets no `onChange`, and without `restore` there is no button for it.
   * Its `key` tells the cached lists of different resources apart.
   */
  source: VersionSource;
  /** The name of the resource. */
  name: string;
  onClose: () => void;
  labels?: VersionPanelLabels;
  /**
   * Called once the restore has succeeded, before the list is loaded again.
   */
  onRestored?: (() => void) | undefined;
  /**
   * Takes the place of the usual hint in the footer.
   */
  footerNotice?: ReactNode;
  onViewConversation?: (version: VersionRecord) => void;
}

type Filter = "all" | "named";

/** What a resource was: its versions, what each of them changed, and the way back. */
export default function VersionPanel({
  source,
  name,
  onClose,
  labels: givenLabels,
  onRestored,
  footerNotice,
  onViewConversation = viewConversation,
}: VersionPanelProps) {
  const { t, i18n } = useTranslation("collab");
  const kit = useKitTexts();
  // Called even when labels are given, because a hook must run at every draw.
  const ownLabels = useVersionPanelLabels();
  const labels = givenLabels ?? ownLabels;
  const [filter, setFilter] = useState<Filter>("all");
  // Undefined until somebody picks a version; the first in the list stands in for it.
  const [selectedId, setSelectedId] = useState<string>();
  const [isAsking, setAsking] = useState(false);
  const restoreButton = useRef<HTMLButtonElement>(null);
  // The notice is drawn whatever is selected, so the dialog around the panel can be found from it
  // when the restore button has gone.
  const notice = useRef<HTMLSpanElement>(null);
  const { data, isError, refetch, fetchNextPage, hasNextPage, isFetchingNextPage } = useVersions(
    source,
    filter,
  );
  // Undefined until a first page has come, which is how the list tells loading or failing from a
  // history without versions.
  const versions = data?.pages.flatMap((page) => page.versions);
  // An id that isn't among the loaded versions, as may happen after a change of the filter, falls
  // back to the first one. With an empty list nothing is selected.
  const selected = versions?.find(({ id }) => id === selectedId) ?? versions?.[0];

  // Saves a pin or a name and loads the list again. A failure is told in a toast; it is thrown on
  // just for a new name, while a failed pin or removed name ends here.
  const change = async (version: VersionRecord, changes: UpdateVersionRequest) => {
    // The words are picked by what was tried: `is_pinned` given means pinning, a null name means
    // removing it. For a new name, a version that had none was being saved, and one that had
    // "Draft" was being renamed.
    const failed =
      changes.is_pinned !== undefined
        ? labels.pinFailed
        : changes.name === null
          ? labels.unnameFailed
          : version.name === null
            ? labels.saveVersionFailed
            : labels.renameFailed;
    try {
      // The `!` holds because the list gets `change` only if `source.update` exists.
      await source.update!(version.id, changes);
      // `refetch` resolves even if loading fails, so a failed reload isn't reported as a failed
      // change.
      await refetch();
    } catch (error) {
      toast.error(failureText(error, failed));
      // the field keeps what was typed
      if (changes.name) throw error;
    }
  };
  // Restores a version, then shows the full list with the resulting version selected. The order
  // counts: the id is selected after the reload, since until it is in the list the selection would
  // fall back to the first version.
  const restore = async ({ id }: VersionRecord) => {
    try {
      const restored = await source.restore!(id);
      toast.success(t("version.restoreSuccess", "已还原到此版本"));
      onRestored?.();
      // Among the named versions the restored one may be missing, and then it couldn't be
      // selected.
      setFilter("all");
      await refetch();
      // If `restore` answers with nothing, the selection is cleared and the first version shows.
      setSelectedId(restored?.id);
    } catch (error) {
      toast.error(failureText(error, labels.restoreFailed));
      // `onConfirm` hands this promise to the dialog, which learns of the failure by the
      // rejection.
      throw error;
    }
  };
  // A part is added to the end of the text and overwrites nothing, so both the button and the
  // dialog use other words for it.
  const restoreLabel = selected?.is_part ? t("version.putBack", "添加到文末") : labels.restore;

  return (
    <VersionPanelLayout
      title={labels.title}
      subtitle={name}
      onClose={onClose}
      left={
        selected ? (
          <Version
            version={selected}
            source={source}
            labels={labels}
            onViewConversation={onViewConversation}
          />
        ) : (
          versions &&
          versions.length > 0 && (
            <p className="py-12 text-center text-muted">
              {t("version.selectToPreview", "选择一个版本即可预览")}
            </p>
          )
        )
      }
      right={
        <>
          <SegmentedControl
            aria-label={labels.title}
            value={filter}
            onValueChange={setFilter}
            options={[
              { value: "all", label: labels.allVersions },
              { value: "named", label: labels.namedVersions },
            ]}
            className="m-2 mb-0 flex w-auto *:flex-1"
          />
          {versions?.length ? (
            <VersionList
              versions={versions}
              selectedId={selected?.id}
              onSelect={({ id }) => setSelectedId(id)}
              onChange={source.update && change}
              labels={labels}
              after={
                hasNextPage && (
                  <p className="flex items-center justify-between px-2 pt-2 text-sm text-faint">
                    {labels.versionCount.replace("{count}", String(data!.pages[0]!.total))}
                    <Button
                      variant="quiet"
                      size="small"
                      loading={isFetchingNextPage}
                      onClick={() => void fetchNextPage()}
                    >
                      {labels.loadMore}
                    </Button>
                  </p>
                )
              }
            />
          ) : versions ? (
            <EmptyState className="mt-12" icon="clock" title={labels.noVersions} />
          ) : isError ? (
            <EmptyState
              className="mt-12"
              title={t("version.listFailed", "无法加载版本历史")}
              action={<Button onClick={() => void refetch()}>{kit("common.retry")}</Button>}
            />
          ) : (
            <ListRowsSkeleton count={6} />
          )}
        </>
      }
      footer={
        <>
          <span ref={notice} className="min-w-0 flex-1 text-muted">
            {footerNotice ??
              t(
                "version.restoreHint",
                "恢复单个资源的历史版本。如需回退所有 AI 操作，请在对话中使用「回退到此消息」",
              )}
          </span>
          {(selected?.session_id || selected?.agent_run_id) && (
            <Button onClick={() => onViewConversation(selected)}>{labels.viewConversation}</Button>
          )}
          {selected && source.restore && !selected.is_current && (
            <Button ref={restoreButton} variant="primary" onClick={() => setAsking(true)}>
              {restoreLabel}
            </Button>
          )}
          {selected && (
            <ConfirmDialog
              open={isAsking}
              onOpenChange={setAsking}
              title={selected.is_part ? restoreLabel : labels.confirmRestore}
              description={
                selected.is_part
                  ? t("version.putBackHint", "这些内容会添加到正文末尾，现有内容保持不变。")
                  : t(
                      "version.restoreConfirmDescriptionDetailed",
                      "将还原到 {{editor}} 于 {{time}} 编辑的版本，当前内容会被覆盖。此操作可通过版本历史回退。",
                      {
                        editor: editorsOf(selected, labels),
                        time: formatMoment(selected.created_at, i18n.language),
                      },
                    )
              }
              confirmText={restoreLabel}
              cancelText={labels.cancel}
              onConfirm={() => restore(selected)}
              restoreFocusOnClose
              onRestoreFocus={() => {
                // what stands there now can't be restored: its button has gone
                const panel = notice.current?.closest<HTMLElement>("[role=dialog]");
                // React empties the ref when the button is unmounted, and the focus then goes to
                // the panel. Without that it would be lost to the page.
                (restoreButton.current ?? panel)?.focus();
              }}
            />
          )}
        </>
      }
    />
  );
}

/**
 * Loads the versions in pages. The filter is part of the key, so "all" and "named" are cached as
 * separate lists, each with its own cursors.
 */
function useVersions(source: VersionSource, filter: Filter) {
  return useInfiniteQuery({
    queryKey: ["versions", source.key, filter],
    async queryFn({ pageParam: cursor }) {
      // A null cursor stands for the first page. `keep` is awaited before the list is asked for,
      // and if it fails the query fails with it. A reload of three pages starts at the first, so
      // it runs once and not three times.
      if (cursor === null) await source.keep?.();
      return source.list({ named: filter === "named", cursor });
    },
    initialPageParam: null as VersionCursor,
    // A null cursor from the last page means that there are no more, and the button for loading
    // more goes away.
    getNextPageParam: ({ next_cursor }) => next_cursor,
    staleTime: 0,
    // a new version at each look elsewhere would help nobody
    refetchOnWindowFocus: false,
  });
}

interface VersionProps extends Required<Pick<VersionPanelProps, "source" | "onViewConversation">> {
  version: VersionRecord;
  labels: VersionPanelLabels;
}

/** What a version shows, and the words that led to it. */
function Version({ version, source: { Preview }, labels, onViewConversation }: VersionProps) {
  const { t } = useTranslation("collab");
  const { session_id, message_id, sub_tasks } = version;
  // Sends a copy of the version with the ids of the clicked conversation, so that sub-tasks share
  // one handler with the version itself. `agent_run_id` remains that of the version; the jump to
  // the chat therefore compares sessions before it uses the run's space.
  const goTo = (sessionId: string, messageId: string) =>
    onViewConversation({ ...version, session_id: sessionId, message_id: messageId });
  // The key on the box below gives each version fresh cards. Without it the first card would keep
  // the messages loaded for the version shown before.
  return (
    <>
      <Preview versionId={version.id} version={version} />
      <div key={version.id} className="mt-5 flex flex-col gap-3 empty:hidden">
        {session_id && message_id && (
          <ConversationCard
            icon={<MessageSquareText size={16} />}
            title={labels.conversationSegmentTitle}
            toggleLabel={(isExpanded) =>
              isExpanded ? t("version.hideConversationSegment", "收起") : labels.viewConversationSegment
            }
            loadingLabel={labels.loading}
            emptyLabel={labels.conversationSegmentEmpty}
            sessionId={session_id}
            messageId={message_id}
            chatApiBase={CHAT_API_BASE}
            labels={labels}
            onNavigateToChat={goTo}
          />
        )}
        {sub_tasks.map((subtask) => (
          <SubTaskConversationSegment
            key={subtask.message_id + subtask.label}
            subtask={subtask}
            chatApiBase={CHAT_API_BASE}
            labels={labels}
            onNavigateToChat={goTo}
          />
        ))}
      </div>
    </>
  );
}

/**
 * Handles the click when the panel is given no `onViewConversation`. Ids that are null or empty
 * are left out, so that the run's own take their place: an empty string would count as given
 * there, as `??` passes over null and undefined alone.
 */
const viewConversation = ({ agent_run_id, session_id, message_id }: VersionRecord) =>
  void navigateToConversationFromVersionPanel(agent_run_id ?? "", {
    ...(session_id && { sessionId: session_id }),
    ...(message_id && { messageId: message_id }),
  });
