/*
 * Lets a role be picked in a form, with the description of the chosen one as the field's hint.
 */
import { useTranslation } from "react-i18next";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import { Field } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";

export interface RoleFieldProps {
  role: OrganizationRole;
  /**
   * Offered just as they come, so the caller has to narrow them to what the viewer may give, as
   * rolesToGive does.
   */
  roles: readonly OrganizationRole[];
  disabled?: boolean;
  onRoleChange: (role: OrganizationRole) => void;
}

export function RoleField({ role, roles, disabled, onRoleChange }: RoleFieldProps) {
  const { t } = useTranslation("organization");
  return (
    <Field label={t("members.fields.role")} hint={t(`members.roleDescriptions.${role}`)}>
      <Select
        value={role}
        onValueChange={onRoleChange}
        disabled={disabled}
        options={roles.map((value) => ({
          value,
          label: t(`members.roles.${value}`),
          description: t(`members.roleDescriptions.${value}`),
        }))}
      />
    </Field>
  );
}
