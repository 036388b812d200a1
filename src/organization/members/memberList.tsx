/*
 * Shows the members of an organisation, narrowed by a search text and a role, together with the
 * dialogs that change them. The filter runs anew on each render over the members from the props,
 * so no second list has to be kept in step. Asking for a removal or a budget in a row merely
 * stores that member in state, and the matching dialog opens from there. A role change has no such
 * step and goes straight to the store.
 */
import { Search } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { OrganizationMember } from "#src/accounts/memberApi.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Input } from "#src/ui/input.tsx";
import { Card } from "#src/ui/page.tsx";
import { Select } from "#src/ui/select.tsx";
import { toast } from "#src/ui/toast.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";
import { MemberBudgetDialog } from "./budgetDialogs.tsx";
import { readBudgetsAgain, useBudgets, useCommonBudget } from "./budgets.ts";
import { CommonBudgetCard } from "./commonBudget.tsx";
import { MemberRow, nameOfMember } from "./memberRow.tsx";
import { mayManageMembers } from "./rights.ts";

export interface MemberListProps {
  organizationId: string;
  members: readonly OrganizationMember[];
  /**
   * When undefined, no row counts as the viewer's own.
   */
  ownId: string | undefined;
  /** The role of who looks at the list. */
  ownRole: OrganizationRole | null;
}

/** From how many members on there is a search: fewer people are seen at a glance. */
const SEARCHED_FROM = 8;
/**
 * The height given to the virtual list for each row. A change to the padding or text sizes of Row
 * has to be matched here.
 */
const ROW_PX = 59;

/**
 * "all" stands beside the real roles and means that the role isn't looked at.
 */
type RoleFilter = OrganizationRole | "all";

export function MemberList({ organizationId, members, ownId, ownRole }: MemberListProps) {
  const { t } = useTranslation("organization");
  const { updateMemberRole, removeMember } = useOrganizationStore();
  // One flag for the whole list: while one role change is on its way, the role selects and menus
  // of all rows are disabled.
  const [isChanging, setIsChanging] = useState(false);
  // The member whose removal waits for confirmation; null keeps the confirm dialog closed.
  const [leaving, setLeaving] = useState<OrganizationMember | null>(null);
  const [search, setSearch] = useState("");
  const [role, setRole] = useState<RoleFilter>("all");
  // The member whose budget is being edited; null means that no budget dialog is mounted.
  const [limited, setLimited] = useState<OrganizationMember | null>(null);
  const budgets = useBudgets(organizationId);
  // The budget card, the budget dialog and the rows' edit callback all hang on this value, so
  // without it limits can't be edited from here.
  const common = useCommonBudget(organizationId, mayManageMembers(ownRole));
  const found = members.filter((member) => matches(member, search, role));

  const changeRole = async ({ user_id }: OrganizationMember, next: OrganizationRole) => {
    setIsChanging(true);
    try {
      await updateMemberRole(organizationId, user_id, next);
      // Runs once the role is stored, and isn't awaited, so the rows are released without waiting
      // for the budgets.
      void readBudgetsAgain(organizationId);
    } catch (error) {
      toast.error(failureText(error, t("members.errors.updateRoleFailed")));
    }
    // Also reached after a failure, since the catch above ends in a toast and doesn't throw again.
    setIsChanging(false);
  };
  const remove = async () => {
    try {
      // The assertion holds because the confirm dialog is open only while this member is set.
      await removeMember(organizationId, leaving!.user_id);
    } catch (error) {
      toast.error(failureText(error, t("members.errors.removeFailed")));
      // Thrown again so that the dialog's promise rejects too; swallowed here, a failed removal
      // would look like a finished one.
      throw error;
    }
  };

  return (
    <>
      {common && (
        <CommonBudgetCard organizationId={organizationId} common={common} isOwner={ownRole === "owner"} />
      )}
      {members.length >= SEARCHED_FROM && (
        <div className="flex gap-2">
          <Input
            type="search"
            icon={<Search />}
            value={search}
            aria-label={t("members.searchPlaceholder")}
            placeholder={t("members.searchPlaceholder")}
            onChange={({ target }) => setSearch(target.value)}
            trailing={
              found.length < members.length &&
              t("members.filteredCount", { count: found.length, total: members.length })
            }
          />
          <Select
            value={role}
            onValueChange={setRole}
            aria-label={t("members.fields.role")}
            className="w-36 shrink-0"
            options={(["all", "owner", "admin", "editor", "viewer"] as const).map((value) => ({
              value,
              label: value === "all" ? t("members.filterAll") : t(`members.roles.${value}`),
            }))}
          />
        </div>
      )}
      {/* the page's own title names it already */}
      <section>
        <Card className="@container">
          <VirtualList
            inPage
            role="list"
            items={found}
            keyOf={({ user_id }) => user_id}
            rowHeight={ROW_PX}
            listClassName="divide-y divide-line"
          >
            {(member) => (
              <MemberRow
                member={member}
                isSelf={member.user_id === ownId}
                ownRole={ownRole}
                isBusy={isChanging}
                budget={budgets.get(member.user_id)}
                onEditBudget={common && setLimited}
                onChangeRole={changeRole}
                onRemove={setLeaving}
              />
            )}
          </VirtualList>
          {found.length === 0 && (
            <p className="px-4 py-6 text-center text-muted">{t("members.emptyFiltered")}</p>
          )}
        </Card>
      </section>
      {limited && common && (
        <MemberBudgetDialog
          organizationId={organizationId}
          common={common}
          member={limited}
          onClose={() => setLimited(null)}
        />
      )}
      <ConfirmDialog
        open={leaving !== null}
        onOpenChange={() => setLeaving(null)}
        variant="destructive"
        title={t("members.removeTitle", "移除「{{name}}」？", { name: leaving ? nameOfMember(leaving) : "" })}
        description={t("members.confirmRemove")}
        confirmText={t("members.actions.remove")}
        onConfirm={remove}
      />
    </>
  );
}

/**
 * The role is checked first, then one field containing the search is enough. Case and outer spaces
 * don't count: " ANN " becomes "ann" and finds "Joanna". An empty search finds everybody of the
 * chosen role, since each text contains the empty one.
 */
function matches(member: OrganizationMember, search: string, role: RoleFilter): boolean {
  if (role !== "all" && member.role !== role) return false;
  const { username, email, phone } = member.user;
  // The shown name comes first so that people are found by what the row says. A missing email or
  // phone gives undefined, which counts as no match.
  return [nameOfMember(member), username, email, phone].some((text) =>
    text?.toLowerCase().includes(search.trim().toLowerCase()),
  );
}
