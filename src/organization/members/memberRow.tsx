/*
 * Draws one member as a row: who they are, what they use of their budget, and the controls that
 * the viewer's role permits. The rights are worked out here from the two roles, but nothing is
 * changed here: callbacks hand the whole member up to the owner of the list. The name rule at the
 * end is shared with the list's search and its removal dialog, so a person goes by the same name
 * in each.
 */
import { Ellipsis, UserMinus } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { MemberBudgetUse } from "#protocol/api/billing.ts";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { OrganizationMember } from "#src/accounts/memberApi.ts";
import { labelled } from "#src/services/phrases.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#src/ui/menu.tsx";
import { Select } from "#src/ui/select.tsx";
import { formatDay } from "#src/ui/times.ts";
import { BudgetCell } from "./budgetCell.tsx";
import { mayLimit } from "./budgets.ts";
import { Row } from "./parts.tsx";
import { mayActOn, rolesToGive } from "./rights.ts";

export interface MemberRowProps {
  member: OrganizationMember;
  /**
   * Takes the role select and the menu off the viewer's own row, whatever their role.
   */
  isSelf: boolean;
  /** The role of who looks at the list. */
  ownRole: OrganizationRole | null;
  /** Whether another change is still on its way. */
  isBusy: boolean;
  /**
   * When undefined, the row has no budget cell at all.
   */
  budget: MemberBudgetUse | undefined;
  /** Opens the member's budget; nothing while it can't be changed. */
  onEditBudget: ((member: OrganizationMember) => void) | undefined;
  /**
   * Gets the member as they are before the change, with the role just picked.
   */
  onChangeRole: (member: OrganizationMember, role: OrganizationRole) => void;
  /**
   * Called straight from the menu item with no question asked, so confirming is up to whoever
   * passes it.
   */
  onRemove: (member: OrganizationMember) => void;
}

/**
 * The row ends in a role select with a menu, or else in the role as plain text. Text is what an
 * editor, a viewer or somebody without a role sees on every row, because mayActOn first asks for
 * an owner or admin. Editing the budget is decided apart from that, by mayLimit and the presence
 * of onEditBudget.
 */
export function MemberRow({
  member,
  isSelf,
  ownRole,
  isBusy,
  budget,
  onEditBudget,
  onChangeRole,
  onRemove,
}: MemberRowProps) {
  const { t, i18n } = useTranslation("organization");
  const kitTexts = useKitTexts();
  const { user_id, user, role, joined_at } = member;
  // Also goes into the labels of the select and the menu button, which would otherwise sound alike
  // in every row.
  const name = nameOfMember(member);
  return (
    <Row
      picture={<UserAvatar name={name} avatarUrl={user.avatar} seed={user_id} size={32} decorative />}
      title={name}
      badges={isSelf && <Badge>{t("members.you")}</Badge>}
      detail={
        <>
          <span className="truncate">{user.email || user.phone || user_id}</span>
          <span className="hidden @min-[40rem]:inline">
            · {t("members.joinedAt", { date: formatDay(joined_at, i18n.language) })}
          </span>
        </>
      }
      actions={
        <>
          {budget && (
            <BudgetCell
              name={name}
              budget={budget}
              onEdit={onEditBudget && mayLimit(ownRole, role) ? () => onEditBudget(member) : undefined}
            />
          )}
          {!isSelf && mayActOn(ownRole, role) ? (
            <>
              <Select
                quiet
                align="end"
                aria-label={labelled(name, t("members.fields.role"))}
                value={role}
                onValueChange={(next) => onChangeRole(member, next)}
                disabled={isBusy}
                options={rolesToGive(ownRole).map((value) => ({
                  value,
                  label: t(`members.roles.${value}`),
                  description: t(`members.roleDescriptions.${value}`),
                }))}
                className="w-38 text-right text-muted"
              />
              <Menu>
                <MenuTrigger>
                  <IconButton label={labelled(name, kitTexts("common.more"))} disabled={isBusy}>
                    <Ellipsis size={16} />
                  </IconButton>
                </MenuTrigger>
                <MenuContent align="end">
                  <MenuItem icon={<UserMinus />} danger onSelect={() => onRemove(member)}>
                    {t("members.actions.remove")}
                  </MenuItem>
                </MenuContent>
              </Menu>
            </>
          ) : (
            // in line with the roles that can be changed
            <span className="mr-15 w-31 truncate text-right text-muted">{t(`members.roles.${role}`)}</span>
          )}
        </>
      }
    />
  );
}

/**
 * Takes the first that isn't empty, ending in the id, which is there for everybody. With || an
 * empty nickname is passed over as well: "" and "ann" give "ann", where ?? would keep the empty
 * text.
 */
export const nameOfMember = ({ user, user_id }: OrganizationMember): string =>
  user.nickname || user.username || user_id;
