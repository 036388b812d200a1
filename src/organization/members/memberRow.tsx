import { Check, ChevronDown } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { OrganizationMember } from "#src/accounts/memberApi.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#src/ui/menu.tsx";
import { formatDay } from "#src/ui/times.ts";
import { ROLE_ICONS, Row } from "./parts.tsx";
import { mayActOn, rolesToGive } from "./rights.ts";

export interface MemberRowProps {
  member: OrganizationMember;
  isSelf: boolean;
  /** Of who looks at the list. */
  ownRole: OrganizationRole | null;
  /** Another change is still on its way. */
  isBusy: boolean;
  onChangeRole: (member: OrganizationMember, role: OrganizationRole) => void;
  onRemove: (member: OrganizationMember) => void;
}

export function MemberRow({ member, isSelf, ownRole, isBusy, onChangeRole, onRemove }: MemberRowProps) {
  const { t, i18n } = useTranslation("organization");
  const { user_id, user, role, joined_at } = member;
  const name = nameOfMember(member);
  return (
    <Row
      picture={<UserAvatar name={name} avatarUrl={user.avatar} seed={user_id} size={32} />}
      title={name}
      badges={
        <>
          {isSelf && <Badge tone="accent">{t("members.you")}</Badge>}
          <Badge>{t(`members.roles.${role}`)}</Badge>
        </>
      }
      detail={
        <>
          <span className="truncate">{user.email || user.phone || user_id}</span>
          <span aria-hidden>·</span>
          <span>{t("members.joinedAt", { date: formatDay(joined_at, i18n.language) })}</span>
        </>
      }
      actions={
        !isSelf &&
        mayActOn(ownRole, role) && (
          <>
            <RoleMenu
              role={role}
              roles={rolesToGive(ownRole)}
              disabled={isBusy}
              onChange={(next) => onChangeRole(member, next)}
            />
            <Button
              size="small"
              variant="ghost"
              disabled={isBusy}
              onClick={() => onRemove(member)}
              className="text-danger"
            >
              {t("members.actions.remove")}
            </Button>
          </>
        )
      }
    />
  );
}

export const nameOfMember = ({ user, user_id }: OrganizationMember): string =>
  user.nickname || user.username || user_id;

interface RoleMenuProps {
  role: OrganizationRole;
  roles: OrganizationRole[];
  disabled: boolean;
  onChange: (role: OrganizationRole) => void;
}

function RoleMenu({ role: current, roles, disabled, onChange }: RoleMenuProps) {
  const { t } = useTranslation("organization");
  return (
    <Menu>
      <MenuTrigger>
        <Button size="small" variant="ghost" disabled={disabled}>
          {t("members.actions.changeRole")}
          <ChevronDown size={12} className="text-faint" />
        </Button>
      </MenuTrigger>
      <MenuContent align="end">
        {roles.map((role) => {
          const Icon = ROLE_ICONS[role];
          return (
            <MenuItem
              key={role}
              icon={<Icon />}
              disabled={role === current}
              onSelect={() => onChange(role)}
              title={t(`members.roleDescriptions.${role}`)}
            >
              <span className="flex items-center gap-3">
                {t(`members.roles.${role}`)}
                {role === current && <Check size={13} className="ml-auto text-primary" />}
              </span>
            </MenuItem>
          );
        })}
      </MenuContent>
    </Menu>
  );
}
