import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { MEMBER_ROLE } from "#protocol/api/im.ts";
import { useDisplayName, useAvatar } from "#src/accounts/userProfileCache.ts";
import { IMAgentOwnerBadge, IMAvatar } from "../avatar.tsx";
import type { IMConversation, IMConversationMember } from "../conversations.ts";
import {
  getAgentOwnerName,
  idOfMember,
  isAgentMember,
  isAgentOffline,
  splitMembersByKind,
  useMembers,
} from "../members.ts";
import { useIMStore } from "../useIMStore.ts";
import { AboutSection } from "./section.tsx";

export function Members({ conversation }: { conversation: IMConversation }) {
  const { t } = useTranslation("kivchat");
  useEffect(() => {
    // somebody may have come while the connection was away
    useIMStore
      .getState()
      .refreshConversationMembers(conversation.id)
      .catch(() => undefined);
  }, [conversation.id]);
  const { humans, agents } = splitMembersByKind(useMembers(conversation.id));
  return (
    <AboutSection title={t("members", "成员")}>
      <ul>
        {[...humans, ...agents].map((member) => (
          <Member key={idOfMember(member)} member={member} />
        ))}
      </ul>
    </AboutSection>
  );
}

function Member({ member }: { member: IMConversationMember }) {
  const { t } = useTranslation("organization");
  const isAgent = isAgentMember(member);
  const id = idOfMember(member);
  const known = useDisplayName(member.user_id);
  const picture = useAvatar(member.user_id);
  const name = member.nickname || known || member.username;
  return (
    <li className="flex h-7 items-center gap-2">
      <IMAvatar
        name={name}
        seed={id}
        imageUrl={member.avatar || picture}
        isAgent={isAgent}
        size={20}
        className="self-center"
      />
      <span className="min-w-0 flex-1 truncate" title={name}>
        {name}
      </span>
      {isAgent && (
        <IMAgentOwnerBadge ownerName={getAgentOwnerName(member)} offline={isAgentOffline(member)} />
      )}
      {member.role === MEMBER_ROLE.OWNER && (
        <span className="text-xs text-faint">{t("members.roles.owner")}</span>
      )}
    </li>
  );
}
