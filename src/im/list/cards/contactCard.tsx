/*
 * Draws a recommended person with a picture, a name and a button for a direct message. The card
 * carries a copy of these details, but the cached profile comes first where there is one. The
 * press joins the conversation's organization with what the member list knows of the person, and
 * leaves the rest to useDirectMessage.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useAvatar, useUserProfile, useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { text } from "#src/bridge/values.ts";
import { Button } from "#src/ui/button.tsx";
import { IMAvatar } from "../../people/avatar.tsx";
import { useDirectMessage } from "../../people/useDirectMessage.ts";
import { useConversation } from "../../useConversations.ts";
import { useIMStore } from "../../useIMStore.ts";
import type { CardViewProps } from "./cardViews.ts";
import { shownUsername } from "../../model/username.ts";

/** Somebody whom a colleague recommends. */
export function IMContactCard({ card, message: { conversation_id: conversationId } }: CardViewProps) {
  const { t } = useTranslation("kivchat");
  const userId = text(card["user_id"]) ?? "";
  const username = text(card["username"]);
  // Asks for the profile when the user id changes; until it is there, the name below comes from
  // the card.
  useEffect(() => useUserProfileCache.getState().ensureProfiles([userId]), [userId]);
  const profile = useUserProfile(userId);
  const picture = useAvatar(userId) || text(card["avatar"]);
  // An empty string is passed over like a missing value: a profile with nickname "" and username
  // "lin" shows as "lin".
  const name =
    profile?.nickname ||
    profile?.username ||
    text(card["name"]) ||
    username ||
    t("contactCardFallback", "用户");
  const isOneself = useAuthStore((state) => state.user?.id === userId);
  const conversation = useConversation(conversationId);
  const { openDirectMessage, isOpening } = useDirectMessage();
  const write = () => {
    // Looked up at the press, so the card needn't redraw with each change of members. Somebody who
    // isn't in the list leaves both member fields undefined.
    const member = useIMStore
      .getState()
      .conversationMembers[conversationId]?.find(({ user_id }) => user_id === userId);
    // The conversation can be taken for granted here, because the button is disabled as long as
    // there is none.
    void openDirectMessage({
      organizationId: conversation!.organization_id,
      userId,
      participantOrganizationId: member?.participant_organization_id,
      memberIsExternal: member?.is_external,
      conversationIsExternal: conversation!.is_external,
    });
  };
  return (
    <div className="flex w-70 max-w-full items-center gap-2 rounded-card border border-line px-3 py-2">
      <IMAvatar name={name} seed={userId} imageUrl={picture} />
      <div className="min-w-0 flex-1">
        <div className="truncate font-semibold" title={name}>
          {name}
        </div>
        <div className="truncate text-xs text-faint">
          {shownUsername(username) || t("contactCard", "个人名片")}
        </div>
      </div>
      {!isOneself && (
        <Button size="small" disabled={!conversation} loading={isOpening} onClick={write}>
          {t("contactCardSendMessage", "发消息")}
        </Button>
      )}
    </div>
  );
}
