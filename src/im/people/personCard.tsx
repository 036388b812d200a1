import { MessageSquare } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { useAvatar, useDisplayName, useUserProfile } from "#src/accounts/userProfileCache.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { Button } from "#src/ui/button.tsx";
import { HoverCard } from "#src/ui/hoverCard.tsx";
import { IMAvatar } from "./avatar.tsx";
import type { DirectMessagePeer } from "./directMessage.ts";
import { useDirectMessage } from "./useDirectMessage.ts";
import { shownUsername } from "../model/username.ts";

interface PersonCardProps extends DirectMessagePeer {
  /** The person's name as the place around the card has it; else as the window knows it. */
  name?: string;
  avatar?: string;
  /** The organisation of somebody from elsewhere. */
  organizationName?: string | undefined;
  /** The one element that stands for this person. */
  children: ReactNode;
}

/** Who somebody is, and a way to write to them: under the pointer, wherever their name or face stands. */
export function PersonCard({ children, ...person }: PersonCardProps) {
  return (
    <HoverCard content={<Card {...person} />} side="left" className="w-60 p-3">
      {children}
    </HoverCard>
  );
}

function Card({ name, avatar, organizationName, ...peer }: Omit<PersonCardProps, "children">) {
  const { t } = useTranslation("kivchat");
  const { userId, memberIsExternal: isExternal } = peer;
  const known = useDisplayName(userId);
  const picture = useAvatar(userId);
  const username = useUserProfile(userId)?.username;
  const { openDirectMessage, isOpening } = useDirectMessage();
  const shown = name || known;
  return (
    <div className="flex flex-col gap-3">
      <div className="flex items-center gap-3">
        <IMAvatar name={shown} seed={userId} imageUrl={avatar || picture} size={40} />
        <div className="min-w-0">
          <p className="truncate font-semibold">{shown}</p>
          <p className="truncate text-muted">
            {isExternal
              ? organizationName || t("externalContacts.external", "外部")
              : shownUsername(username)}
          </p>
        </div>
      </div>
      {userId !== accounts().userId() && (
        <Button
          icon={<MessageSquare size={14} />}
          loading={isOpening}
          onClick={() => void openDirectMessage(peer)}
        >
          {t("contactCardSendMessage", "发消息")}
        </Button>
      )}
    </div>
  );
}
