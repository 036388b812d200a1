/*
 * Lets a person pick a tier and a colleague and sends the share, and shows the present shares so
 * that they can be stopped or resumed. The dialog holds the tier and the chosen id, while the
 * member search below keeps its query to itself and reports a choice upwards. `useShareSubmit`
 * sends the choice and supplies further dialogs, which are drawn beside this one. Changes to
 * existing shares go through `useChangeShare` and don't touch the choice.
 */
import { Search, SquareCheckBig, UsersRound } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ChatSession } from "#protocol/api/chat.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { MoreMembersButton } from "#src/sharing/moreMembersButton.tsx";
import { useMemberSearch } from "#src/sharing/useMemberSearch.ts";
import { failureText } from "#src/services/failureText.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Input } from "#src/ui/input.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import { useEnterWhenFound } from "#src/ui/useEnterWhenFound.ts";
import { type ShareIntentTier, ShareTierPicker } from "../shareTiers.tsx";
import { useChangeShare, useSessionShares } from "../useSessionShares.ts";
import { useShareSubmit } from "../useShareSubmit.tsx";
import { SessionShareList } from "./sessionShareList.tsx";

interface ShareSessionDialogProps {
  session: ChatSession;
  onClose: () => void;
}

/** Lets a colleague follow a task, work along, or go on with it in one of their own. */
export default function ShareSessionDialog({ session, onClose }: ShareSessionDialogProps) {
  const { t } = useTranslation(["chat", "kivchat"]);
  const { id: sessionId, organization_id: organizationId } = session;
  const [tier, setTier] = useState<ShareIntentTier>("view");
  // Null until somebody is chosen, which keeps the primary button disabled. A new search doesn't
  // reset it: the id stays chosen even when its row is no longer among the results.
  const [memberId, setMemberId] = useState<string | null>(null);
  // Until the shares have loaded, the empty default leaves their section out.
  const { data: shares = [] } = useSessionShares({ session_id: sessionId });
  const { busyId, revoke, resume } = useChangeShare();
  // After a hand-over `isHandedOver` closes the main dialog, but this component has to stay
  // mounted, since `dialogs` is rendered by it. That is why they stand outside the `Dialog`
  // element.
  const { isBusy, submit, isHandedOver, dialogs } = useShareSubmit({
    texts: {
      shared: t("shareSession.success", "已共享并发送到私聊"),
      failed: t("shareSession.failed", "共享失败"),
    },
    onDone: onClose,
  });
  // Changes just the word on the button. What is sent depends on `tier`, which goes to `submit` as
  // it is.
  const isHandOver = tier === "continue";
  return (
    <>
      <Dialog open={!isHandedOver} onOpenChange={(open) => !open && onClose()}>
        <DialogContent className="flex flex-col gap-4" aria-describedby={undefined}>
          <DialogHeader>
            <DialogTitle>{t("kivchat:shareSession", "共享任务")}</DialogTitle>
          </DialogHeader>
          <ShareSessionSummaryCard session={session} />
          <ShareTierPicker value={tier} onChange={setTier} disabled={isBusy} />
          <MemberChoice organizationId={organizationId} chosenId={memberId} onChoose={setMemberId} />
          {shares.length > 0 && (
            <section>
              <h3 className="mb-1 font-semibold">{t("kivchat:sessionSharePickerSharedWith", "已共享给")}</h3>
              <SessionShareList
                shares={shares}
                busyId={busyId}
                onRevoke={(share) => void revoke(share)}
                onResume={(share) => void resume(share)}
              />
            </section>
          )}
          <DialogFooter>
            <Button onClick={onClose}>{t("kivchat:sessionSharePickerCancel", "取消")}</Button>
            <Button
              variant="primary"
              loading={isBusy}
              disabled={memberId === null}
              onClick={() =>
                memberId !== null &&
                void submit({ organizationId, sessionId, recipientUserId: memberId, tier })
              }
            >
              {isHandOver ? t("shareSession.handOver", "交接") : t("kivchat:sessionShareConfirm", "共享")}
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
      {dialogs}
    </>
  );
}

/**
 * Shows which task is about to be shared. An empty title is replaced by a general text, and then
 * has no tooltip.
 */
function ShareSessionSummaryCard({ session: { title, agent_id: agentId } }: { session: ChatSession }) {
  const { t } = useTranslation("chat");
  // Undefined without an agent id or when the store lacks that agent; the name is then left out.
  const agentName = useAgentStore(({ agents }) => (agentId ? agents[agentId]?.name : undefined));
  return (
    <div className="flex items-center gap-2 rounded-card border border-line px-3 py-2">
      <SquareCheckBig size={16} aria-hidden className="shrink-0 text-muted" />
      <span className="min-w-0 flex-1 truncate font-semibold" title={title || undefined}>
        {title || t("shareSession.untitledTask", "未命名任务")}
      </span>
      {agentName && <span className="max-w-40 truncate text-muted">{agentName}</span>}
    </div>
  );
}

interface MemberChoiceProps {
  organizationId: string;
  /**
   * May be an id that the present results don't contain, as the parent keeps it across searches.
   */
  chosenId: string | null;
  onChoose: (userId: string) => void;
}

/**
 * A search field above a radio group of its results. Choosing reports the id at once; nothing is
 * sent until the parent's button is pressed.
 */
function MemberChoice({ organizationId, chosenId, onChoose }: MemberChoiceProps) {
  const { t } = useTranslation(["chat", "common"]);
  const [query, setQuery] = useState("");
  const ownId = useAuthStore((state) => state.user?.id);
  const search = useMemberSearch(organizationId, query);
  // The person's own account is dropped after the search, so a result of one can leave an empty
  // list. While more pages are to come, the empty list is shown as loading, not as "nobody found".
  const members = search.results.filter(({ user_id }) => user_id !== ownId);
  // Enter takes the first colleague in the filtered list, which is never the person themselves.
  // With an empty list it chooses nobody.
  const chooseFirst = useEnterWhenFound(
    query,
    search.loading,
    () => members[0] && onChoose(members[0].user_id),
  );
  // Keeps one radio in the tab order: the chosen one if it is listed, otherwise the first. If "c"
  // is chosen and a search leaves "a" and "b", then "a" gets `tabIndex` 0. Without this check
  // neither would, and Tab would pass the radios by.
  const hasChosen = members.some(({ user_id }) => user_id === chosenId);
  const label = t("shareSession.searchMembers", "搜索同事");
  return (
    <div className="flex flex-col gap-2">
      <Input
        type="search"
        icon={<Search />}
        aria-label={label}
        placeholder={label}
        value={query}
        onChange={({ target }) => setQuery(target.value)}
        onEnter={chooseFirst}
      />
      {members.length === 0 ? (
        <ShareMemberListState
          organizationId={organizationId}
          loading={search.loading || search.hasMore}
          query={query}
          error={search.error}
        />
      ) : (
        // oxlint-disable-next-line jsx-a11y/interactive-supports-focus -- its radios take the focus
        <div
          role="radiogroup"
          aria-label={t("common:share.dialog.collaborators.members", "组织成员")}
          aria-busy={search.loading}
          onKeyDown={(event) => moveFocusByArrows(event, "[role=radio]")}
          className="-mx-2 flex max-h-48 flex-col overflow-y-auto px-2"
        >
          {members.map(({ user_id: userId, user }, place) => {
            // Empty strings are skipped too: with no nickname the username is shown, and without
            // both the id.
            const name = user.nickname || user.username || userId;
            const isChosen = userId === chosenId;
            return (
              <button
                key={userId}
                type="button"
                role="radio"
                aria-checked={isChosen}
                tabIndex={isChosen || (!hasChosen && place === 0) ? 0 : -1}
                onClick={() => onChoose(userId)}
                className={cx(
                  "flex h-9 shrink-0 items-center gap-2 rounded-control px-2 text-left -outline-offset-2",
                  isChosen ? "bg-selected font-semibold" : "hover:bg-hover",
                )}
              >
                <UserAvatar name={name} avatarUrl={user.avatar} seed={userId} decorative />
                <span className="min-w-0 flex-1 truncate">{name}</span>
              </button>
            );
          })}
          <MoreMembersButton search={search} />
        </div>
      )}
    </div>
  );
}

interface ShareMemberListStateProps {
  /**
   * Null or empty asks for an organization first, whatever the other props say.
   */
  organizationId: string | null;
  loading: boolean;
  query: string;
  /**
   * Anything truthy counts as a failure and is put into words by `failureText`.
   */
  error: unknown;
}

/** What stands in the place of the colleagues while there are none. */
function ShareMemberListState({ organizationId, loading, query, error }: ShareMemberListStateProps) {
  const { t } = useTranslation(["chat", "common"]);
  // Trimmed, so a query of mere spaces counts as none, and " an " is quoted as "an" in the text
  // for no match.
  const words = query.trim();
  if (!organizationId) return <EmptyState size="sm" title={t("shareSession.noOrg", "请先选择组织")} />;
  // Stands before the check for loading: after a failure the reason shows, even if `loading` is
  // still true because more pages remain.
  if (error)
    return (
      <p role="alert" className="text-danger">
        {failureText(error, t("common:share.dialog.collaborators.searchFailed", "成员加载失败"))}
      </p>
    );
  if (loading)
    return (
      <p role="status" className="flex items-center justify-center gap-2 p-3 text-muted">
        <Spinner size={14} />
        {words ? t("shareSession.searching", "搜索中…") : t("shareSession.loading", "加载中…")}
      </p>
    );
  // Reached when the search has ended without an error, so "no match" doesn't flash up while
  // results are still on their way.
  if (words)
    return (
      <EmptyState
        size="sm"
        icon="search"
        title={t("shareSession.searchEmpty", "没有匹配「{{query}}」的同事", { query: words })}
      />
    );
  // What is left is an empty search with no colleague in its result, so the text speaks of the
  // organization and not of the query.
  return (
    <EmptyState
      size="sm"
      icon={<UsersRound size={20} aria-hidden />}
      title={t("shareSession.membersEmpty", "组织里暂无其他成员")}
      description={t("shareSession.membersEmptyHint", "共享会发到你与对方的私聊，并附带任务卡片。")}
    />
  );
}
