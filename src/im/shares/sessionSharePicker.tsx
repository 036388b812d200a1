/*
 * Lets a person pick one of their own sessions and share it with the other member of a direct
 * conversation, or hand it over. Sessions come from two sources, a full read for the organisation
 * and the lists that the chat store already holds, and are merged, then narrowed by workspace and
 * search words. A row only reports its id; the picker holds the choice and the tier and passes
 * both to useShareSubmit. That hook also supplies further dialogs, which are rendered beside the
 * main one.
 */
import { useQuery } from "@tanstack/react-query";
import { Check, Search } from "lucide-react";
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ChatSession } from "#protocol/api/chat.ts";
import type { SessionShareDetail } from "#protocol/api/sessionShare.ts";
import { plainWords } from "#protocol/plainWords.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { sessionAge } from "#src/chat/sessions/sessionAge.ts";
import { SessionStatusIcon } from "#src/chat/sessions/sessionStatusIcon.tsx";
import { type ShareIntentTier, ShareTierPicker } from "#src/chat/sessions/shareTiers.tsx";
import { useSessionShares } from "#src/chat/sessions/useSessionShares.ts";
import { useShareSubmit } from "#src/chat/sessions/useShareSubmit.tsx";
import { listed } from "#src/services/phrases.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Input } from "#src/ui/input.tsx";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import { Select } from "#src/ui/select.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";
import type { IMConversation } from "../model/conversations.ts";
import {
  buildSessionShareScopes,
  findShareableSessions,
  readAllSessions,
  RECENT,
} from "./shareableSessions.ts";

interface SessionSharePickerProps {
  conversation: IMConversation;
  onClose: () => void;
  /** Called before it closes, where the other one has the task now. */
  onShared: () => void;
}

/** One of the person's own tasks, for the other one of this conversation. */
export default function SessionSharePicker({ conversation, onClose, onShared }: SessionSharePickerProps) {
  const { t } = useTranslation(["kivchat", "chat"]);
  const { id: conversationId, organization_id: organizationId, dm_peer_user_id: peerId } = conversation;
  const [search, setSearch] = useState("");
  // RECENT is the scope that does not narrow by workspace; any other value is the id of a space.
  const [scope, setScope] = useState(RECENT);
  // Null until a row is chosen, which keeps the confirm button disabled.
  const [sessionId, setSessionId] = useState<string | null>(null);
  const [tier, setTier] = useState<ShareIntentTier>("view");
  const { data: shares = [] } = useSessionShares({ organization_id: organizationId });
  const spaces = useSpaceStore((state) => state.spaces);
  const sessionsBySpaceId = useChatStore((state) => state.sessionsBySpaceId);
  // Undefined while the read is running and also after it has failed. The picker then works with
  // the sessions from the chat store instead of waiting.
  const { data: all } = useAllSessions(organizationId);
  // Kept between renders, so that typing in the search field does not merge and examine all the
  // sessions again.
  const sessions = useMemo(
    () => findShareableSessions([...(all ?? []), ...Object.values(sessionsBySpaceId).flat()], organizationId),
    [all, sessionsBySpaceId, organizationId],
  );
  // Built from all shareable sessions rather than from the shown ones, so the counts beside the
  // workspaces do not shrink while somebody searches.
  const scopes = buildSessionShareScopes(sessions, spaces);
  const words = search.trim().toLocaleLowerCase();
  // Scope and words must both fit. Typing " Report " looks for "report" and finds "Weekly REPORT".
  // A session without a title counts as having an empty one, so it is listed only while no words
  // are typed.
  const shown = sessions.filter(
    ({ title, space_id: spaceId }) =>
      (scope === RECENT || spaceId === scope) && (title ?? "").toLocaleLowerCase().includes(words),
  );
  // Once isHandedOver is set, the picker's own dialog closes but the component stays mounted, so
  // that `dialogs` can still be shown.
  const { isBusy, submit, isHandedOver, dialogs } = useShareSubmit({
    texts: {
      shared: t("sessionShareCreated", "已共享任务，共享卡已发送"),
      failed: t("sessionShareCreateFailed", "共享任务失败"),
    },
    onDone: () => {
      // This has to come before onClose, after which the parent may have removed the picker.
      onShared();
      onClose();
    },
  });
  // the arrows lead to the others
  const stopId = shown.some(({ id }) => id === sessionId) ? sessionId : shown[0]?.id;
  // A conversation without a peer leaves nobody to share with. The click handler tests this again,
  // which narrows sessionId to a string there and is what the assertion on peerId rests on.
  const canSubmit = sessionId !== null && Boolean(peerId);
  const title = t("sessionSharePickerTitle", "选择要共享的任务");
  const searchLabel = t("sessionSharePickerSearch", "搜索任务");
  return (
    <>
      <Dialog open={!isHandedOver} onOpenChange={(open) => !open && onClose()}>
        <DialogContent
          className="flex max-h-[min(600px,85vh)] flex-col gap-3 overflow-hidden"
          aria-describedby={undefined}
        >
          <DialogHeader>
            <DialogTitle>{title}</DialogTitle>
          </DialogHeader>
          <div className="flex gap-2">
            <Input
              type="search"
              icon={<Search />}
              aria-label={searchLabel}
              placeholder={searchLabel}
              value={search}
              onChange={({ target }) => setSearch(target.value)}
              boxClassName="min-w-0 flex-1"
            />
            <Select
              aria-label={t("chat:newTask.workspace", "在哪个工作空间")}
              value={scope}
              onValueChange={setScope}
              options={scopes.map(({ key, name, count }) => ({
                value: key,
                label: `${name ?? t("sessionSharePicker.scopeRecent", "最近")} (${count})`,
              }))}
              className="max-w-48"
            />
          </div>
          {shown.length === 0 ? (
            <p role="status" className="flex h-20 items-center justify-center text-muted">
              {words
                ? t("sessionSharePickerSearchEmpty", "没有匹配的任务")
                : scope === RECENT
                  ? t("sessionSharePickerEmpty", "没有可共享的任务")
                  : t("sessionSharePickerEmptyScope", "此工作空间中没有任务")}
            </p>
          ) : (
            <VirtualList
              items={shown}
              keyOf={({ id }) => id}
              rowHeight={44}
              role="radiogroup"
              aria-label={title}
              onKeyDown={(event) => moveFocusByArrows(event, "[role=radio]")}
              className="-mx-2 min-h-0 flex-1"
            >
              {(session) => (
                <SessionShareRow
                  session={session}
                  isChosen={session.id === sessionId}
                  isStop={session.id === stopId}
                  shares={shares.filter((share) => share.session_id === session.id)}
                  peerId={peerId}
                  onSelect={setSessionId}
                />
              )}
            </VirtualList>
          )}
          <ShareTierPicker value={tier} onChange={setTier} disabled={isBusy} />
          <DialogFooter>
            <Button onClick={onClose}>{t("sessionSharePickerCancel", "取消")}</Button>
            <Button
              variant="primary"
              loading={isBusy}
              disabled={!canSubmit}
              onClick={() =>
                canSubmit &&
                void submit({ organizationId, sessionId, recipientUserId: peerId!, conversationId, tier })
              }
            >
              {tier === "continue"
                ? t("chat:shareSession.handOver", "交接")
                : t("sessionShareConfirm", "共享")}
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
      {dialogs}
    </>
  );
}

/** All sessions of an organisation, also those that lie too far back for the lists of this window. */
const useAllSessions = (organizationId: string) =>
  useQuery({
    queryKey: ["shareable-sessions", organizationId],
    // With gcTime 0 the result is dropped as soon as the picker is gone, so the next opening reads
    // the sessions afresh instead of first showing old ones. Without retries, a failure leaves the
    // picker with the store's sessions straight away.
    queryFn: () => readAllSessions(organizationId),
    gcTime: 0,
    retry: false,
  });

/**
 * What a row needs from the picker. The row holds no state of its own: choice, tab stop and shares
 * are all worked out above it.
 */
interface SessionShareRowProps {
  session: ChatSession;
  isChosen: boolean;
  /** Whether the tab key comes here. */
  isStop: boolean;
  /** The shares of the session, with whoever has it already. */
  shares: readonly SessionShareDetail[];
  /** The person for whom somebody chooses. */
  peerId: string | null | undefined;
  onSelect: (sessionId: string) => void;
}

/**
 * Draws one session as a radio button. Its height class h-11 comes to 44 pixels at the default
 * text size and has to agree with the rowHeight given to the virtual list, which places rows by
 * that number.
 */
function SessionShareRow({ session, isChosen, isStop, shares, peerId, onSelect }: SessionShareRowProps) {
  const { t } = useTranslation("kivchat");
  const { id, agent_id: agentId, space_id: spaceId, tracker_run: run } = session;
  // The selector returns just the name, so a change to another agent does not render this row
  // again. An unknown agent gives undefined, which is left out of the line below.
  const agentName = useAgentStore(({ agents }) => agents[agentId ?? ""]?.name);
  const spaceName = useSpaceStore(({ spaces }) => spaces.find((space) => space.id === spaceId)?.name);
  // Set only for a session that an automation run has started; otherwise it stays empty and drops
  // out of the line.
  const automation =
    run &&
    t("sessionSharePicker.trackerRun", "定时 · {{name}} #{{index}}", {
      name: run.tracker_name,
      index: run.run_index,
    });
  // Three outcomes: the last message as plain words, the "no messages" note if the count is zero
  // or missing, or false if there are messages but no preview text. In the last case the line
  // simply ends earlier.
  const preview =
    plainWords(session.last_message_preview ?? "") ||
    (!session.message_count && t("sessionSharePicker.noMessages", "暂无消息"));
  // Names everyone who has the session, whereas the badge at the end of the row appears only if
  // one of these shares belongs to peerId. A session shared with somebody else therefore shows
  // names but no badge.
  const names = shares.map(({ grantee_display_name: name }) => name);
  const sharedWith =
    names.length > 0 && t("sessionSharePickerRowSharedWith", "已共享给 {{names}}", { names: listed(names) });
  // What is missing is filtered out first, so no stray separators appear: agent "Helper", no space
  // and preview "Done" give "Helper · Done". The sharing note comes first because the line is cut
  // off at the end; the whole of it is in the tooltip.
  const about = [sharedWith, automation, agentName, spaceName, preview].filter(Boolean).join(" · ");
  return (
    <button
      type="button"
      role="radio"
      aria-checked={isChosen}
      tabIndex={isStop ? 0 : -1}
      title={about}
      onClick={() => onSelect(id)}
      className={cx(
        "flex h-11 w-full items-center gap-2 rounded-control px-2 text-left -outline-offset-2",
        isChosen ? "bg-selected" : "hover:bg-hover",
      )}
    >
      <span className="flex size-4 shrink-0 items-center justify-center">
        {isChosen ? <Check size={16} aria-hidden /> : <SessionStatusIcon session={session} />}
      </span>
      <span className="min-w-0 flex-1">
        <span className={cx("block truncate", isChosen && "font-semibold")}>
          {session.title || t("sessionShareTitleFallback", "未命名任务")}
        </span>
        <span className="block truncate text-xs text-muted">{about}</span>
      </span>
      {shares.some((share) => share.grantee_user_id === peerId) && (
        <Badge>{t("sessionShareStatusActive", "共享中")}</Badge>
      )}
      <span className="text-xs text-faint tabular-nums">{sessionAge(session)}</span>
    </button>
  );
}
