/*
 * Lets somebody gather colleagues, external contacts and agents into one list of choices. The
 * parent owns that list and gets a new array on each change; the query and the agent waiting for a
 * workspace live here. Colleagues come from a member search that is given the query, while
 * contacts and agents are filtered here from what is loaded. All three become Choice objects, so
 * that rows, chips and the Enter key share one toggle. An agent takes a detour through the
 * workspace picker before it joins the choices.
 */
import { Search } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { MoreMembersButton } from "#src/sharing/moreMembersButton.tsx";
import { useMemberSearch } from "#src/sharing/useMemberSearch.ts";
import { agentsOf, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { Chip } from "#src/ui/chips.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { Input } from "#src/ui/input.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useEnterWhenFound } from "#src/ui/useEnterWhenFound.ts";
import { AgentWorkspacePicker } from "./agentWorkspacePicker.tsx";
import { IMAvatar } from "./avatar.tsx";
import { type Choice, mayChoose } from "./choices.ts";
import { useExternalContacts } from "./externalContacts.ts";

interface PeoplePickerProps {
  organizationId: string;
  choices: readonly Choice[];
  onChange: (choices: readonly Choice[]) => void;
  /** Ids of people and agents who can't be chosen, as they are there. */
  present: readonly string[];
  offersPeople?: boolean;
  offersAgents?: boolean;
  offersContacts?: boolean;
}

/** Finds colleagues, people of other organisations and agents for a group. */
export function PeoplePicker({
  organizationId,
  choices,
  onChange,
  present,
  offersPeople = true,
  offersAgents = true,
  offersContacts = true,
}: PeoplePickerProps) {
  const { t } = useTranslation("kivchat");
  const [query, setQuery] = useState("");
  // The agent whose workspace is being picked. It isn't among the choices yet, so closing the
  // picker leaves them as they were.
  const [placing, setPlacing] = useState<Choice | null>(null);
  const search = useMemberSearch(organizationId, query, offersPeople);
  const knownAgents = useAgentStore((state) => state.agents);
  const { data: outside } = useExternalContacts(organizationId);
  // Runs again when the organisation changes. A failed load is swallowed, and the agents already
  // in the store stay on offer.
  useEffect(() => {
    // those that this window knows show until then
    void useAgentStore
      .getState()
      .loadAgents(organizationId)
      .catch(() => undefined);
  }, [organizationId]);

  // A blank query becomes "", which every name includes, so contacts and agents are then listed in
  // full.
  const words = query.trim().toLowerCase();
  const isFound = ({ id, name }: Choice) => !present.includes(id) && name.toLowerCase().includes(words);
  // Only those already present are taken out; matching the query is left to the search.
  const colleagues = search.results
    .filter(({ user_id }) => !present.includes(user_id))
    .map(({ user_id: id, user }): Choice => {
      // Falls back to the username and then to the id, so that a row never lacks a label.
      return { kind: "user", id, name: user.nickname || user.username || id, avatar: user.avatar ?? "" };
    });
  // The check against present has to come before the mapping: present holds user ids, whereas the
  // choice made from a contact carries its contact_id. Blocked contacts are dropped here as well.
  // If mayChoose refuses the kind given the current choices, the whole group disappears.
  const contacts = (offersContacts && mayChoose("contact", choices) ? (outside?.contacts ?? []) : [])
    .filter((contact) => !contact.is_blocked && !present.includes(contact.peer_user_id))
    .map((contact): Choice => {
      return {
        kind: "contact",
        id: contact.contact_id,
        name: contact.display_name,
        avatar: contact.avatar_url,
      };
    })
    .filter(isFound);
  const agents = (offersAgents && mayChoose("agent", choices) ? agentsOf(organizationId, knownAgents) : [])
    .map(({ id, name, avatar }): Choice => ({ kind: "agent", id, name, avatar }))
    .filter(isFound);

  // Compares ids alone and not kinds, as remove does, so ids have to differ across the three
  // groups.
  const isChosen = ({ id }: Choice) => choices.some((choice) => choice.id === id);
  const remove = ({ id }: Choice) => onChange(choices.filter((choice) => choice.id !== id));
  // Pressing a chosen row takes it out. A new agent only opens the workspace picker, and its box
  // stays unchecked until a workspace is confirmed; people and contacts are added at once.
  const toggle = (choice: Choice) => {
    if (isChosen(choice)) remove(choice);
    else if (choice.kind === "agent") setPlacing(choice);
    else onChange([...choices, choice]);
  };
  const toggleFirst = useEnterWhenFound(query, search.loading, () => {
    // The same order as the groups on screen, so Enter acts on the topmost row: with no colleague,
    // one contact and two agents found, it toggles the contact. A blank query toggles nothing.
    const [first] = [...colleagues, ...contacts, ...agents];
    if (first && words) toggle(first);
  });
  const draw = (choice: Choice) => (
    <Option key={choice.id} choice={choice} isChosen={isChosen(choice)} onToggle={() => toggle(choice)} />
  );
  // The message for an empty list also waits until the search has no more pages. Its words depend
  // on the cause: an error first, then a query without a match, then the size of present, where
  // two or more ids read as everybody being in the group and fewer as nobody else existing.
  const isNobody = colleagues.length + contacts.length + agents.length === 0;
  return (
    <div className="flex flex-col gap-2">
      <Input
        type="search"
        icon={<Search />}
        value={query}
        aria-label={t("searchMembers", "搜索成员")}
        placeholder={t("searchMembers", "搜索成员")}
        onChange={({ target }) => setQuery(target.value)}
        onEnter={(event) => {
          event.preventDefault();
          toggleFirst();
        }}
      />
      <div
        aria-busy={search.loading}
        className="flex h-64 flex-col overflow-y-auto rounded-card border border-line p-1"
      >
        <Group title={t("humanMembers", "人员")}>{colleagues.map(draw)}</Group>
        <MoreMembersButton search={search} />
        <Group title={t("externalContacts.title", "外部联系人")}>{contacts.map(draw)}</Group>
        <Group title={t("agentMembers", "Agent")}>{agents.map(draw)}</Group>
        {isNobody &&
          !search.hasMore &&
          (search.loading ? (
            <Spinner late className="m-2 self-center" />
          ) : (
            <p role="status" className="px-2 py-1.5 text-muted">
              {search.error
                ? failureText(search.error, t("contactPickerLoadFailed", "加载成员失败"))
                : words
                  ? t("noMentionResults", "没有匹配的成员")
                  : present.length > 1
                    ? t("noMembersToAdd", "所有人都已在群组中")
                    : t("noOtherMembers", "组织中没有其他成员")}
            </p>
          ))}
      </div>
      {/* below the list, whose rows would move under the pointer */}
      {choices.length > 0 && (
        <div className="flex max-h-20 flex-wrap gap-1 overflow-y-auto">
          {choices.map((choice) => (
            <Chip
              key={choice.id}
              label={choice.name}
              icon={<Face choice={choice} size={16} />}
              onRemove={() => remove(choice)}
            />
          ))}
        </div>
      )}
      {placing && (
        <AgentWorkspacePicker
          title={t("pickAgentWorkspace", "为 Agent 选择工作空间")}
          description={t("agentWorkspaceIsOpen", "群组中的每个人都可以询问此文件夹中的所有内容")}
          onClose={() => setPlacing(null)}
          onConfirm={async (workspaceId) => {
            // The agent enters the choices here, together with its workspace. Clearing placing
            // afterwards closes the picker.
            onChange([...choices, { ...placing, workspaceId }]);
            setPlacing(null);
          }}
        />
      )}
    </div>
  );
}

function Group({ title, children }: { title: string; children: readonly ReactNode[] }) {
  // A group without rows would otherwise leave its heading behind.
  if (children.length === 0) return null;
  return (
    <div role="group" aria-label={title} className="flex shrink-0 flex-col">
      <h3 className="px-2 pt-1.5 pb-0.5 text-xs font-semibold text-muted">{title}</h3>
      {children}
    </div>
  );
}

interface OptionProps {
  choice: Choice;
  isChosen: boolean;
  onToggle: () => void;
}

/**
 * Ignores the value the checkbox reports, since toggle works from the choices. The box shows what
 * the parent holds and not what was last pressed.
 */
function Option({ choice, isChosen, onToggle }: OptionProps) {
  return (
    <Checkbox
      checked={isChosen}
      onCheckedChange={onToggle}
      // the whole row is its surface
      className="relative shrink-0 rounded-control px-2 py-1 hover:bg-hover [&_label]:after:absolute [&_label]:after:inset-0"
    >
      <span className="flex items-center gap-1.5">
        <Face choice={choice} size={20} />
        <span className="truncate">{choice.name}</span>
      </span>
    </Checkbox>
  );
}

/**
 * The id seeds the avatar, so a choice gets the same seed in its row and in its chip.
 */
const Face = ({ choice: { id, kind, name, avatar }, size }: { choice: Choice; size: number }) => (
  <IMAvatar
    name={name}
    seed={id}
    imageUrl={avatar}
    isAgent={kind === "agent"}
    size={size}
    className="self-center"
  />
);
