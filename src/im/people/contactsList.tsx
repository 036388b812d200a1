/*
 * Lists an organisation's members with a filter field, and opens a direct message when a row is
 * pressed. The members come from the organisation store, which is asked to load them whenever the
 * organisation id changes; filtering and sorting happen here on each render. The same filtered
 * list feeds both the keyboard handling and the virtual list, so their positions agree. Each row
 * keeps its own busy state while its conversation is being made.
 */
import { Search } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import type { OrganizationMember } from "#src/accounts/memberApi.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useAvatar, useDisplayName } from "#src/accounts/userProfileCache.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { createLogger } from "#src/services/log.ts";
import { compareNames } from "#src/services/names.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Input } from "#src/ui/input.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { toast } from "#src/ui/toast.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";
import { CONVERSATION_ROW_PX, ConversationRowBox } from "../sidebar/conversationRow.tsx";
import { focusFirstRow, useRowKeys } from "../sidebar/rowKeys.ts";
import { useIMStore } from "../useIMStore.ts";
import { IMAvatar } from "./avatar.tsx";
import { shownUsername } from "../model/username.ts";

const log = createLogger("KivChat");

/** The people of the organisation. */
export function ContactsList({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation("kivchat");
  const members = useOrganizationStore((state) => state.members);
  const isLoading = useOrganizationStore((state) => state.isLoadingMembers);
  const [query, setQuery] = useState("");
  useEffect(() => {
    if (organizationId) void useOrganizationStore.getState().loadMembers(organizationId);
  }, [organizationId]);

  const shown = findContacts(members, query);
  // The person's own row, which can't be pressed, hands in an empty string instead of its id. It
  // is replaced and not filtered out, so that the keys keep the same length and order as the shown
  // rows.
  const keys = useRowKeys(shown.map(({ user_id: id }) => (id === accounts().userId() ? "" : id)));
  const label = t("contactsFilter", "过滤成员");
  return (
    <div data-rows className="mx-auto flex min-h-0 w-full max-w-190 flex-1 flex-col gap-2 px-5 pt-4">
      <Input
        type="search"
        icon={<Search />}
        value={query}
        aria-label={label}
        placeholder={label}
        onChange={({ target }) => setQuery(target.value)}
        onKeyDown={focusFirstRow}
      />
      {members.length === 0 && isLoading ? (
        <ListRowsSkeleton showPreview={false} leadingShape="avatar" />
      ) : shown.length === 0 ? (
        <EmptyState className="mt-8" title={t("contactsEmpty", "暂无成员")} />
      ) : (
        <VirtualList
          aria-label={t("contactsColleagues", "同事")}
          items={shown}
          keyOf={({ user_id }) => user_id}
          rowHeight={CONVERSATION_ROW_PX}
          {...keys.list}
          onSight={keys.onSight}
          className="min-h-0 flex-1"
        >
          {(member) => (
            <ContactRow
              member={member}
              organizationId={organizationId}
              isStop={member.user_id === keys.stopId}
            />
          )}
        </VirtualList>
      )}
    </div>
  );
}

/** An e-mail address finds its person, too, although it doesn't show. */
function findContacts(members: readonly OrganizationMember[], query: string): readonly OrganizationMember[] {
  // The query is matched as one piece, inner blanks included: " Li W" becomes "li w" and finds "Li
  // Wei" but not "Wei Li". An empty query is contained in any text, so it keeps every member who
  // has at least one of the three fields.
  const words = query.trim().toLowerCase();
  // Sorting follows the nickname, or the username where the nickname is missing or empty. The
  // e-mail address has no part in the order.
  const nameOf = ({ user }: OrganizationMember) => (user.nickname || user.username || "").toLowerCase();
  // Filtering and toSorted both return new arrays, so the store's own list keeps its order.
  return members
    .filter(({ user: { nickname, username, email } }) =>
      [nickname, username, email].some((text) => text?.toLowerCase().includes(words)),
    )
    .toSorted((one, other) => compareNames(nameOf(one), nameOf(other)));
}

interface ContactRowProps {
  member: OrganizationMember;
  organizationId: string;
  /**
   * True for the row whose id is the current stop of the list's keyboard handling.
   */
  isStop: boolean;
}

function ContactRow({ member, organizationId, isStop }: ContactRowProps) {
  const { t } = useTranslation("kivchat");
  const { user_id: userId, user } = member;
  const isSelf = userId === accounts().userId();
  const known = useDisplayName(userId);
  const picture = useAvatar(userId);
  const [isBusy, setBusy] = useState(false);
  // The cached display name comes first, then the member record. An empty string falls through to
  // the next source just as a missing value does.
  const name = known || user.nickname || user.username || "";

  // The failure is caught in here, so the busy state is cleared after success and failure alike.
  // While it is set the row is disabled, which keeps a second press from asking for the same
  // conversation again; other rows stay usable.
  const open = async () => {
    setBusy(true);
    try {
      await useIMStore
        .getState()
        .createConversationAndActivate({ organizationId, kind: "dm", memberIds: [userId] });
    } catch (error) {
      log.error("start DM from contacts failed:", error);
      toast({ title: t("contactCardDMFailed", "无法打开私信"), variant: "destructive" });
    }
    setBusy(false);
  };
  return (
    <ConversationRowBox
      id={userId}
      isStop={isStop}
      face={<IMAvatar name={name} seed={userId} imageUrl={picture || user.avatar} className="self-center" />}
      name={isSelf ? `${name}${t("thatIsYou", "（你）")}` : name}
      preview={shownUsername(user.username)}
      mark={isBusy && <Spinner size={14} />}
      title={isSelf ? undefined : t("contactCardOpenConversation", "打开与 {{name}} 的私信", { name })}
      disabled={isSelf || isBusy}
      onClick={() => void open()}
    />
  );
}
