/*
 * Builds the list from which somebody picks whom to mention in a group. The hook gathers the
 * members, the reader's own id and the translations, and hands them to a plain function that
 * leaves the reader out, sorts, and tells apart those with the same name. Each entry carries both
 * what the list shows and the markup that goes into the message, made from the same name and
 * target.
 */
import type { TFunction } from "i18next";
import { AtSign } from "lucide-react";
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import type { Suggestion } from "#src/ui/suggestions.tsx";
import { type IMConversation, type IMConversationMember, isGroup } from "../model/conversations.ts";
import {
  getAgentOwnerName,
  idOfMember,
  isAgentMember,
  isAgentOffline,
  useMembers,
} from "../model/members.ts";
import { getMemberMentionName, mentionHref, mentionMarkup, type MentionTarget } from "../model/mentions.ts";
import { IMAvatar } from "../people/avatar.tsx";
import { canMentionAll } from "./mentions.ts";

export interface MentionEntry extends Suggestion {
  /** The words by which the entry is found. */
  keywords: string;
  /** What stands in the message. */
  markdown: string;
}

/** Whoever an "@" can call: people first, then agents. Between two people there is nobody to choose. */
export function useMentionEntries(conversation: IMConversation): readonly MentionEntry[] {
  const { t } = useTranslation("kivchat");
  const ownId = useAuthStore((state) => state.user?.id);
  const members = useMembers(conversation.id);
  // hundreds of people, and a new drawing with each letter
  return useMemo(
    () => (isGroup(conversation) ? entriesOf(conversation, members, ownId, t) : []),
    [conversation, members, ownId, t],
  );
}

function entriesOf(
  conversation: IMConversation,
  members: readonly IMConversationMember[],
  ownId: string | undefined,
  t: TFunction<"kivchat">,
): MentionEntry[] {
  // Members without a user id stay in, even while the reader's own id isn't known; comparing the
  // ids alone would then drop them, as undefined equals undefined.
  const others = members.filter(({ user_id: id }) => !id || id !== ownId);
  // Grouped after the reader is taken out, so somebody who shares a name only with the reader
  // doesn't count as a namesake.
  const namesakes = Map.groupBy(others, getMemberMentionName);
  // Agents count as 1 and people as 0; the sort is stable, so within both groups the members keep
  // their order.
  const entries = others
    .toSorted((one, other) => Number(isAgentMember(one)) - Number(isAgentMember(other)))
    .map((member): MentionEntry => {
      const isAgent = isAgentMember(member);
      const name = getMemberMentionName(member);
      const target: MentionTarget = { kind: isAgent ? "agent" : "user", id: idOfMember(member) };
      // The groups come from the same list by the same function, so there is always one for this
      // name, with at least this member in it.
      const isNamesake = namesakes.get(name)!.length > 1;
      const whose = getAgentOwnerName(member) || (isNamesake && member.username && `@${member.username}`);
      // Being offline takes the place of the owner or username, as there is room for one remark.
      const aside = isAgentOffline(member) ? t("offline", "离线") : whose;
      return {
        id: mentionHref(target),
        label: name,
        icon: (
          <IMAvatar
            name={name}
            seed={target.id}
            imageUrl={member.avatar}
            isAgent={isAgent}
            size={20}
            className="self-center"
          />
        ),
        ...(aside && { aside }),
        keywords: `${name} ${member.username}`,
        markdown: mentionMarkup(name, target),
      };
    });
  // In a group where the reader is alone, the entry for everybody would call nobody.
  if (!canMentionAll(conversation) || others.length === 0) return entries;
  const name = t("mentionAll", "所有人");
  const all: MentionEntry = {
    id: mentionHref({ kind: "all" }),
    label: name,
    icon: <AtSign size={20} className="p-0.5 text-muted" />,
    aside: t("mentionAllHint", "通知所有成员"),
    keywords: name,
    markdown: mentionMarkup(name, { kind: "all" }),
  };
  return [all, ...entries];
}
