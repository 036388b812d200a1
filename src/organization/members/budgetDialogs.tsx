/*
 * Holds the two forms that change budgets: one for a single member, one for everybody together
 * with the roles that are exempt. Both copy their starting values from the given common budget
 * into local state, so later changes to that prop don't overwrite what is being typed. Nothing is
 * sent before the form is submitted; the save functions then also have the cached budgets read
 * again. Both forms edit numbers through the same pair of limit fields.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { OrganizationMember } from "#src/accounts/memberApi.ts";
import { Checkbox, RadioGroup } from "#src/ui/choice.tsx";
import { Field } from "#src/ui/input.tsx";
import { NumberField } from "#src/ui/numberField.tsx";
import { FormDialog } from "../models/formDialog.tsx";
import { type CommonBudget, forgetOwnLimits, type Limits, saveExemptRoles, saveLimits } from "./budgets.ts";
import { nameOfMember } from "./memberRow.tsx";
import { useLimitsText } from "./limitsText.ts";

/**
 * The most that either limit field takes. The least is 1: having no limit is an empty field, not a
 * zero.
 */
const MOST_CREDITS = 999_999_999;

interface DialogProps {
  organizationId: string;
  /**
   * Carries the limits for everybody, the exempt roles and the lookup of one member's own limits.
   */
  common: CommonBudget;
  onClose: () => void;
}

/** How much one member may use: as everybody, or as much as is said here. */
export function MemberBudgetDialog({
  organizationId,
  common,
  member,
  onClose,
}: DialogProps & { member: OrganizationMember }) {
  const { t } = useTranslation("settings");
  const limitsText = useLimitsText();
  // Undefined if the member has no policy of their own, which decides what is selected at first.
  const own = common.ownLimits(member.user_id);
  const [kind, setKind] = useState<"common" | "own">(own ? "own" : "common");
  // Without own limits the fields start from the common ones: if everybody has 300 a month,
  // switching to own limits shows 300. The state lives here and not in the fields, so typed
  // numbers survive switching back and forth.
  const [limits, setLimits] = useState<Limits>(own ?? common.limits);
  // Choosing the common budget deletes the member's own policy and drops whatever was typed. Own
  // limits with both fields empty are something else: they are saved as a policy whose limits are
  // null.
  const save = () =>
    kind === "own"
      ? saveLimits(organizationId, member.user_id, limits)
      : forgetOwnLimits(organizationId, member.user_id);
  return (
    <FormDialog
      title={t("memberBudget.titleOf", "「{{name}}」的预算", { name: nameOfMember(member) })}
      submitText={t("settings.actions.save")}
      onSubmit={save}
      onClose={onClose}
    >
      <RadioGroup
        aria-label={t("memberBudget.whatHolds", "适用的上限")}
        value={kind}
        onValueChange={setKind}
        options={[
          {
            value: "common",
            label: t("memberBudget.asEverybody", "与所有人相同"),
            description: limitsText(common.limits),
          },
          { value: "own", label: t("memberBudget.ownLimits", "单独设置") },
        ]}
      />
      {kind === "own" && <LimitFields limits={limits} onChange={setLimits} />}
    </FormDialog>
  );
}

/**
 * Gives the order of the checkboxes and of the saved list. A role that is missing here can be
 * neither ticked nor saved.
 */
const ROLES: OrganizationRole[] = ["owner", "admin", "editor", "viewer"];

/** Sets what holds for all who have no budget of their own, and for whom none holds. */
export function CommonBudgetDialog({ organizationId, common, onClose }: DialogProps) {
  const { t } = useTranslation(["settings", "organization"]);
  const [limits, setLimits] = useState(common.limits);
  const [exempt, setExempt] = useState<readonly OrganizationRole[]>(common.exemptRoles);
  const save = async () => {
    // The null user id makes these the limits for everybody. They are saved first: if that fails,
    // the roles aren't sent, and if only the roles fail, the new limits stay saved.
    await saveLimits(organizationId, null, limits);
    const roles = ROLES.filter((role) => exempt.includes(role));
    // Both lists are put into the order of ROLES before they are compared, so the order of ticking
    // doesn't matter. Unticking admin and ticking it again gives the same text as before, and no
    // request for the roles is made.
    if (roles.join() !== ROLES.filter((role) => common.exemptRoles.includes(role)).join())
      await saveExemptRoles(organizationId, roles);
  };
  return (
    <FormDialog
      title={t("memberBudget.everybody", "所有人的预算")}
      submitText={t("settings.actions.save")}
      onSubmit={save}
      onClose={onClose}
    >
      <LimitFields limits={limits} onChange={setLimits} />
      <fieldset className="flex flex-col gap-1.5">
        <legend className="mb-1 text-sm font-semibold">
          {t("memberBudget.exemptRoles", "不受限的角色")}
        </legend>
        <div className="flex flex-wrap gap-x-4 gap-y-1.5">
          {ROLES.map((role) => (
            <Checkbox
              key={role}
              checked={exempt.includes(role)}
              onCheckedChange={(checked) =>
                setExempt(checked ? [...exempt, role] : exempt.filter((other) => other !== role))
              }
            >
              {t(`organization:members.roles.${role}`)}
            </Checkbox>
          ))}
        </div>
      </fieldset>
    </FormDialog>
  );
}

interface LimitFieldsProps {
  limits: Limits;
  onChange: (limits: Limits) => void;
}

function LimitFields({ limits, onChange }: LimitFieldsProps) {
  const { t } = useTranslation("settings");
  // The constant assertion keeps the names as literal types, so that they can index Limits.
  const fields = [
    { name: "monthly", label: t("memberBudget.monthly", "每月") },
    { name: "daily", label: t("memberBudget.daily", "每天") },
  ] as const;
  // Every edit hands up a whole new object with one limit replaced. Clearing the daily field of
  // 300 a month and 20 a day gives monthly 300 and daily undefined, which saveLimits sends as
  // null.
  return (
    <div className="flex flex-col gap-1">
      <div className="flex gap-3">
        {fields.map(({ name, label }) => (
          <Field key={name} label={label} className="flex-1">
            <NumberField
              min={1}
              max={MOST_CREDITS}
              value={limits[name]}
              placeholder={t("memberBudget.unlimited")}
              trailing="credits"
              onChange={(value) => onChange({ ...limits, [name]: value })}
              onClear={() => onChange({ ...limits, [name]: undefined })}
            />
          </Field>
        ))}
      </div>
      <p className="text-sm text-muted">
        {t("memberBudget.hint", "留空表示不限。自己的 API Key 和本机模型不计入预算。")}
      </p>
    </div>
  );
}
