/*
 * Lists the archived sessions of an organisation, or of one space in it, page by page, with ways
 * to open, restore or delete each. The settings page wraps the list and supplies the organisation.
 * Restoring and deleting go through the shared session functions and then refetch, so the query
 * stays the one source of what is shown. Deleting takes two steps: the row only stores the session
 * in state, and the confirmation dialog does the rest.
 */
import { useInfiniteQuery } from "@tanstack/react-query";
import { Archive, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Card, Page } from "#src/ui/page.tsx";
import { toast } from "#src/ui/toast.tsx";
import { deleteSessionPermanently } from "./archiveSession.ts";
import { restoreWithNotice } from "./archiveWithUndo.tsx";
import { LIST_PAGE } from "./constants.ts";
import { enterChatSession } from "./enterSession.ts";
import { sessionAge } from "./sessionAge.ts";
import { useUnsentWords } from "./unsentWords.ts";

/** The page of the settings: what the person has archived in the organisation that they work in. */
export default function ArchivedSessionsPanel() {
  const { t } = useTranslation("chat");
  // Undefined while no organisation is in effect; the page then shows its heading without a list.
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganization()?.id);
  return (
    <Page
      title={t("space:tabs.archived", "归档对话")}
      subtitle={t("archivedSessions.subtitle", "已归档的对话不再出现在列表中，可以随时恢复。")}
    >
      {organizationId && <ArchivedSessions organizationId={organizationId} />}
    </Page>
  );
}

/** Archived sessions of one workspace, or of all: to read, to bring back, or to delete for good. */
export function ArchivedSessions({ organizationId, spaceId }: { organizationId: string; spaceId?: string }) {
  const { t } = useTranslation("chat");
  // The session to delete doubles as the dialog's open state: null means closed.
  const [deleted, setDeleted] = useState<ChatSession | null>(null);
  // Organisation and space are part of the key, so each combination has its own cached pages.
  const { data, isError, refetch, fetchNextPage, hasNextPage, isFetchingNextPage } = useInfiniteQuery({
    queryKey: ["archived-sessions", organizationId, spaceId],
    queryFn: async ({ pageParam: before }) => {
      // The first page has "" as its cursor, which is falsy, so no "before" is sent. A missing
      // spaceId is left out in the same way, and the list then covers the whole organisation.
      const query = {
        organization_id: organizationId,
        status: "archived",
        limit: LIST_PAGE,
        ...(spaceId && { space_id: spaceId }),
        ...(before && { before }),
      } as const;
      return (await apiService.call(CHAT.SESSIONS, { query })).sessions;
    },
    initialPageParam: "",
    // A full page may have a successor, which starts from the id of its last session; a shorter
    // one is the end. If the total is exactly LIST_PAGE, one more request brings an empty page,
    // and the button for more goes away.
    getNextPageParam: (page) => (page.length === LIST_PAGE ? page.at(-1)!.id : undefined),
    // other windows archive, too
    staleTime: 0,
  });
  // Undefined until the first page has arrived, which the returns below tell apart from an empty
  // list.
  const sessions = data?.pages.flat();

  const restore = async ({ id, space_id }: ChatSession) => {
    // This reports its own failure and doesn't throw, so the refetch follows either way.
    await restoreWithNotice(space_id, id);
    await refetch();
  };
  const remove = async ({ id, space_id }: ChatSession) => {
    try {
      await deleteSessionPermanently(space_id, id);
    } catch (error) {
      toast.error(failureText(error, t("archivedSessions.deleteFailed", "删除失败，请重试")));
      // Thrown again after the toast so that the promise given to the dialog's onConfirm rejects,
      // too, instead of passing for a success.
      throw error;
    } finally {
      // Runs after a failure as well, and is awaited, so the promise settles only once the list
      // has been fetched again.
      await refetch();
    }
  };

  // The error takes the whole place only when nothing was ever loaded. If a later refetch fails,
  // the sessions already there stay visible.
  if (isError && !sessions)
    return (
      <Card>
        <EmptyState
          className="py-8"
          title={t("archivedSessions.loadFailed", "列表没有加载出来")}
          action={<Button onClick={() => void refetch()}>{t("messageList.retryLoad", "重试")}</Button>}
        />
      </Card>
    );
  if (sessions?.length === 0)
    return (
      <Card>
        <EmptyState
          className="py-8"
          icon={<Archive size={28} strokeWidth={1.5} aria-hidden />}
          title={t("archivedSessions.empty", "没有已归档的对话")}
        />
      </Card>
    );
  // First load still under way: nothing is drawn, so the empty state can't flash up.
  if (!sessions) return null;
  return (
    <>
      <Card>
        <ul className="divide-y divide-line">
          {sessions.map((session) => (
            <Row
              key={session.id}
              session={session}
              onRestore={() => void restore(session)}
              onDelete={() => setDeleted(session)}
            />
          ))}
        </ul>
      </Card>
      {hasNextPage && (
        <Button className="self-center" loading={isFetchingNextPage} onClick={() => void fetchNextPage()}>
          {t("archivedSessions.more", "显示更早的对话")}
        </Button>
      )}
      <ConfirmDialog
        open={deleted !== null}
        onOpenChange={(isOpen) => !isOpen && setDeleted(null)}
        variant="destructive"
        title={t("session.deleteTitle", "删除对话")}
        description={t("archivedSessions.deleteHint", "「{{title}}」将被彻底删除，无法恢复。", {
          title: deleted?.title || t("panel.newChat", "新任务"),
        })}
        confirmText={t("archivedSessions.delete", "删除")}
        onConfirm={() => deleted && remove(deleted)}
      />
    </>
  );
}

interface RowProps {
  session: ChatSession;
  onRestore: () => void;
  /**
   * Asks for the confirmation only; the row itself deletes nothing.
   */
  onDelete: () => void;
}

function Row({ session, onRestore, onDelete }: RowProps) {
  const { t } = useTranslation("chat");
  // Undefined when the space isn't among the loaded ones; the line below the title then leaves it
  // out.
  const workspace = useSpaceStore((state) => state.spaces.find(({ id }) => id === session.space_id)?.name);
  // who deletes it loses these words, too
  const unsent = useUnsentWords(conversationScopeKey(session.id), false);
  // Null means no unsent words and gives false, which the line below drops. An empty string still
  // counts as a draft and shows the badge alone, while "abc" gives "草稿 · abc".
  const draft = unsent !== null && [t("sessionList.draftBadge", "草稿"), unsent].filter(Boolean).join(" · ");
  return (
    <li className="flex items-center gap-3 px-4 py-2">
      <button
        type="button"
        onClick={() => void enterChatSession(session.space_id, session.id)}
        className="min-w-0 flex-1 rounded-control text-left hover:underline focus-visible:outline-2 focus-visible:outline-ring"
      >
        <span className="block truncate">{session.title || t("panel.newChat", "新任务")}</span>
        <span className="block truncate text-sm text-muted">
          {[workspace, sessionAge(session), draft].filter(Boolean).join(" · ")}
        </span>
      </button>
      <Button size="small" onClick={onRestore}>
        {t("session.restoreArchivedAction", "恢复")}
      </Button>
      <IconButton size="small" label={t("session.deleteTitle", "删除对话")} onClick={onDelete}>
        <Trash2 size={14} />
      </IconButton>
    </li>
  );
}
