/*
 * Searches an organisation's members, collects a selection and hands it to `onInvite` with one
 * role for all. What is typed drives the search, whose results lose everybody in `known` before
 * they are shown. Enter and the button both run `invite`, which picks the first person found while
 * nobody is selected and sends the invitation otherwise. The answer can be a partial success, so
 * it is told in up to two toasts. After that the picker goes back to its closed, empty state.
 */
import { Search } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { InviteAnswer, SharedRole } from "#protocol/api/resource.ts";
import type { OrganizationMember } from "#src/accounts/memberApi.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { labelled, listed } from "#src/services/phrases.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { Input } from "#src/ui/input.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { Select } from "#src/ui/select.tsx";
import { Spoken } from "#src/ui/spoken.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useEnterWhenFound } from "#src/ui/useEnterWhenFound.ts";
import { MoreMembersButton } from "../moreMembersButton.tsx";
import { useMemberSearch } from "../useMemberSearch.ts";
import { usePermissions } from "./usePermissions.ts";

export interface MemberPickerProps {
  /** Whether it is a file, which others only look at and fetch. */
  isFile: boolean;
  organizationId: string;
  /** Who has access already. */
  known: readonly string[];
  /**
   * Resolves even if some people were skipped, with the reasons in the answer; a rejection means
   * that the call as a whole failed.
   */
  onInvite: (userIds: readonly string[], permission: SharedRole) => Promise<InviteAnswer>;
}

/** How many of the people found are read out. */
const MOST_NAMED = 5;

/** Finds members of the organisation, and lets those in who are chosen. */
export function MemberPicker({ isFile, organizationId, known, onInvite }: MemberPickerProps) {
  const { t } = useTranslation("common");
  const { options } = usePermissions();
  // Opens on focus or typing, and closes again after an invitation that went through.
  const [isOpen, setIsOpen] = useState(false);
  const [query, setQuery] = useState("");
  // Holds ids and not members, so a choice outlasts a new query that no longer finds the person.
  const [selected, setSelected] = useState<readonly string[]>([]);
  // Kept after an invitation, so the next one starts with the same role. It plays no part for
  // files.
  const [permission, setPermission] = useState<SharedRole>("viewer");
  const [isInviting, setIsInviting] = useState(false);
  const search = useMemberSearch(organizationId, query, isOpen);
  // Used only to explain an empty list: in a personal account there is nobody else to find.
  const isPersonal = useOrganizationStore(({ organizations }) =>
    organizations.some(({ id, type }) => id === organizationId && type === "personal"),
  );
  // Filtered after the search, so a page of results can end up empty although more members exist.
  // That is why the note about an empty list also waits for `hasMore` to be false.
  const candidates = search.results.filter(({ user_id }) => !known.includes(user_id));
  const label = t("share.dialog.collaborators.search", "添加组织成员");
  const isChosen = ({ user_id }: OrganizationMember) => selected.includes(user_id);
  const namesOf = (members: readonly OrganizationMember[]) => listed(members.map(nameOf));
  // Words for people who can't see the list. A selection comes before the search results; without
  // one, the first few people found are named, but only once a typed query has finished loading.
  // In all other cases nothing is said.
  const news =
    selected.length > 0
      ? t("share.dialog.collaborators.chosen", "已选择：{{names}}", {
          names: namesOf(candidates.filter(isChosen)),
        })
      : query && !search.loading
        ? namesOf(candidates.slice(0, MOST_NAMED))
        : "";

  // Works from the state that React passes in, so two quick toggles don't overwrite each other.
  const toggle = (userId: string) =>
    setSelected((now) => (now.includes(userId) ? now.filter((id) => id !== userId) : [...now, userId]));
  // Takes the query and the loading state along with the callback, because Enter may be pressed
  // before the results are there. With no candidate left, a toast asks for a choice instead.
  const chooseFirst = useEnterWhenFound(query, search.loading, () => {
    const [first] = candidates;
    if (first) toggle(first.user_id);
    else toast.info(t("share.dialog.collaborators.noSelection", "请先选择成员"));
  });
  const tell = useInviteNotices(isFile);
  // With nobody selected, the first Enter only chooses a person and the next one invites them.
  // Typing a name and pressing Enter once therefore shares nothing yet.
  const invite = async () => {
    // Enter in the field doesn't go through the button and its loading state, so a second
    // invitation has to be stopped here.
    if (isInviting) return;
    if (selected.length === 0) return chooseFirst();
    setIsInviting(true);
    try {
      // A file is always shared as "viewer", as its role can't be chosen in this form.
      tell(await onInvite(selected, isFile ? "viewer" : permission));
      // Reached only when the call succeeded. After a failure the selection, the query and the
      // open list all stay, so the person can try again.
      setSelected([]);
      setQuery("");
      setIsOpen(false);
    } catch (error) {
      const title = t("share.dialog.collaborators.inviteFailed", "邀请失败");
      toast.error(failureText(error, title));
    }
    // Runs after success and failure alike, since the `catch` above doesn't throw again.
    setIsInviting(false);
  };

  return (
    <div className="flex flex-col gap-2">
      <Input
        type="search"
        icon={<Search />}
        value={query}
        aria-label={label}
        placeholder={label}
        onFocus={() => setIsOpen(true)}
        onChange={({ target }) => {
          setQuery(target.value);
          // Needed besides `onFocus`: after an invitation sent with Enter the list is closed while
          // the field may still have the focus, so no new focus event would open it.
          setIsOpen(true);
        }}
        onEnter={() => void invite()}
      />
      <Spoken words={news} />
      {isOpen && (
        <>
          <div
            role="group"
            aria-label={t("share.dialog.collaborators.members", "组织成员")}
            aria-busy={search.loading}
            className="flex max-h-56 flex-col overflow-y-auto rounded-card border border-line p-1"
          >
            {candidates.map((member) => (
              <MemberOption
                key={member.user_id}
                member={member}
                isChosen={isChosen(member)}
                onToggle={() => toggle(member.user_id)}
              />
            ))}
            {search.loading && candidates.length === 0 && <Spinner late className="m-2 self-center" />}
            {!search.loading && candidates.length === 0 && !search.hasMore && (
              <p role="status" className="px-2 py-1.5 text-muted">
                {search.error
                  ? failureText(search.error, t("share.dialog.collaborators.searchFailed", "成员加载失败"))
                  : isPersonal
                    ? t(
                        "share.dialog.collaborators.personal",
                        "它在你的个人账号中，那里只有你自己。在组织中创建的内容可以与组织成员共享。",
                      )
                    : t("share.dialog.collaborators.nobody", "没有其他可添加的成员")}
              </p>
            )}
            <MoreMembersButton search={search} />
          </div>
          <div className="flex items-center justify-end gap-2">
            {isFile ? (
              <span className="text-muted">
                {t("share.dialog.collaborators.filePermission", "查看和下载")}
              </span>
            ) : (
              <Select
                aria-label={t("share.dialog.collaborators.permission", "权限")}
                value={permission}
                onValueChange={setPermission}
                options={options}
              />
            )}
            <Button variant="primary" loading={isInviting} onClick={() => void invite()}>
              {t("share.dialog.collaborators.invite", "添加")}
            </Button>
          </div>
        </>
      )}
    </div>
  );
}

interface MemberOptionProps {
  member: OrganizationMember;
  isChosen: boolean;
  onToggle: () => void;
}

/**
 * Falls through empty names as well as missing ones, down to the id, which makes sure that there
 * is something to show. `MemberPicker` stands above it but calls it only while rendering, when
 * this constant has been set.
 */
const nameOf = ({ user, user_id }: OrganizationMember) => user.nickname || user.username || user_id;

/**
 * The stretched `after` layer of the label covers the whole row, so a click beside the name
 * toggles it too.
 */
function MemberOption({ member, isChosen, onToggle }: MemberOptionProps) {
  const { user, user_id } = member;
  const name = nameOf(member);
  return (
    <Checkbox
      checked={isChosen}
      onCheckedChange={onToggle}
      description={user.email || user.phone}
      className="relative shrink-0 rounded-control px-2 py-1 hover:bg-hover [&_label]:after:absolute [&_label]:after:inset-0"
    >
      <span className="flex items-center gap-1.5">
        <UserAvatar name={name} avatarUrl={user.avatar} seed={user_id} size={20} decorative />
        {name}
      </span>
    </Checkbox>
  );
}

/** How many got in, and why others didn't. */
function useInviteNotices(isFile: boolean) {
  const { t } = useTranslation("common");
  // Typed by the reasons in the protocol, so a reason added there doesn't compile until it has a
  // text here.
  const reasons: Record<InviteAnswer["skipped"][number]["reason"], string> = {
    already_has_access: t("share.dialog.collaborators.skipped.alreadyHasAccess", "已有权限"),
    not_a_member: t("share.dialog.collaborators.skipped.notMember", "不是组织成员"),
    is_owner: t("share.dialog.collaborators.skipped.owner", "是所有者"),
  };
  // Example: with `notified` 2 and three people skipped, two for `already_has_access` and one for
  // `is_owner`, a success toast names 2 people and an error toast lists the first reason with 2
  // and the second with 1.
  return ({ notified: count, skipped }: InviteAnswer) => {
    if (count > 0)
      toast.success(
        isFile
          ? t("share.dialog.collaborators.fileShareSuccess", "已分享给 {{count}} 位成员", { count })
          : t("share.dialog.collaborators.inviteSuccess", "已邀请 {{count}} 位协作者", { count }),
      );
    if (skipped.length === 0) return;
    const counts = new Map<string, number>();
    // Counts by the translated text, so the entries can go into the description as they are, in
    // the order in which the reasons first occur.
    for (const { reason } of skipped) counts.set(reasons[reason], (counts.get(reasons[reason]) ?? 0) + 1);
    toast.error(t("share.dialog.collaborators.invitePartial", "部分邀请未成功"), {
      description: listed([...counts].map(([reason, count]) => labelled(reason, String(count)))),
    });
  };
}
