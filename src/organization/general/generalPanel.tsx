import { useTranslation } from "react-i18next";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { CopyButton } from "#src/ui/copy.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Card, Page } from "#src/ui/page.tsx";
import { mayManageMembers } from "../members/rights.ts";
import { DangerZone } from "./dangerZone.tsx";
import { ProfileForm } from "./profileForm.tsx";

/** The settings section about the organisation itself: what it is called, who has it, and how it ends. */
export default function OrganizationSettingsPanel() {
  const { t } = useTranslation("settings");
  const organization = useOrganizationStore((state) => state.selectedOrganization);
  const ownRole = useOrganizationStore((state) => state.currentUserRole);
  if (!organization) return null;
  const { id, type } = organization;
  return (
    <Page title={t("sections.organizationGeneral", "基础信息")}>
      <Card className="flex flex-col gap-6 p-4">
        {mayManageMembers(ownRole) ? (
          <ProfileForm key={id} organization={organization} />
        ) : (
          <Profile organization={organization} />
        )}
        <OrganizationIdRow organizationId={id} />
      </Card>
      {type === "team" && ownRole && (
        // a question about one organisation is never answered for another, to which a second window has led
        <DangerZone key={id} organization={organization} ownRole={ownRole} />
      )}
    </Page>
  );
}

/** Shows the organisation to those who can't change it. */
function Profile({ organization: { name, description } }: { organization: Organization }) {
  const { t } = useTranslation(["organization", "settings"]);
  return (
    <>
      <StatusNotice description={t("yolo.ownerOnlyHint")} />
      <dl className="flex flex-col gap-4">
        <Entry label={t("settings.fields.name")} value={name} />
        <Entry
          label={t("settings.fields.description")}
          value={description || t("settings:settings.fields.descriptionEmpty")}
        />
      </dl>
    </>
  );
}

function Entry({ label, value }: { label: string; value: string }) {
  return (
    <div>
      <dt className="text-muted">{label}</dt>
      <dd className="wrap-anywhere whitespace-pre-wrap">{value}</dd>
    </div>
  );
}

/** What others ask for who help with an organisation. */
function OrganizationIdRow({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation("settings");
  return (
    <dl className="flex min-w-0 items-center gap-4">
      <dt className="shrink-0 text-muted">{t("settings.fields.organizationId", "组织 ID")}</dt>
      <dd className="flex min-w-0 items-center gap-1">
        <code className="truncate text-sm select-all">{organizationId}</code>
        <CopyButton text={organizationId} label={t("settings.actions.copyId", "复制 ID")} />
      </dd>
    </dl>
  );
}
