/*
 * Draws the picture beside a name, and the label that tells an agent's owner and whether it is
 * offline. IMAvatar takes the agent rendering first, then the picture or name-based one, and falls
 * back to a drawn icon for a group without a picture. The owner badge stands apart from it and
 * shares no state with it.
 */
import { UsersRound } from "lucide-react";
import { useTranslation } from "react-i18next";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { cx } from "#src/ui/className.ts";

export interface IMAvatarProps {
  name: string;
  /** Decides the colour: an id. */
  seed?: string;
  imageUrl?: string | null;
  group?: boolean;
  isAgent?: boolean;
  /** The picture's width in pixels. */
  size?: number;
  className?: string;
}

/** A person, an agent or a group, beside their name. */
export function IMAvatar({
  name,
  seed,
  imageUrl,
  group = false,
  isAgent = false,
  size = 32,
  className,
}: IMAvatarProps) {
  // This check comes before the group one, so the agent flag wins when both are set. A null
  // picture is passed on as undefined.
  if (isAgent)
    return <AgentAvatar avatar={imageUrl ?? undefined} size={size} className={cx("self-start", className)} />;
  // A group that has a picture goes this way too; an empty imageUrl counts as none.
  if (imageUrl || !group)
    return (
      <UserAvatar
        decorative
        name={name}
        seed={seed}
        avatarUrl={imageUrl}
        size={size}
        className={cx("self-start", className)}
      />
    );
  // The icon takes half the box, rounded: a size of 32 gives 16, and 25 gives 13.
  return (
    <span
      aria-hidden
      style={{ width: size, height: size }}
      className={cx(
        "flex shrink-0 items-center justify-center self-start rounded-full bg-selected",
        className,
      )}
    >
      <UsersRound size={Math.round(size * 0.5)} />
    </span>
  );
}

interface IMAgentOwnerBadgeProps {
  ownerName: string;
  offline?: boolean;
  className?: string;
}

/** Says behind an agent's name whose it is, and whether it can answer. */
export function IMAgentOwnerBadge({ ownerName, offline = false, className }: IMAgentOwnerBadgeProps) {
  const { t } = useTranslation("kivchat");
  // A name of blanks trims to nothing and its label is left out, while the offline badge can still
  // show.
  const name = ownerName.trim();
  return (
    <span className={cx("inline-flex shrink-0 items-center gap-1 whitespace-nowrap", className)}>
      {name && (
        <span
          aria-label={t("aiOwnerBadgeAria", "所属用户 {{name}}", { name })}
          className="text-xs text-faint"
        >
          {name}
        </span>
      )}
      {offline && <Badge>{t("offline", "离线")}</Badge>}
    </span>
  );
}
