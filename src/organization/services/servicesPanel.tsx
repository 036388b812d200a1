/*
 * Lists an organisation's services with price and on/off state, and below them, for people who may
 * buy, the automatic top-up and the low-balance warning. Two queries feed the panel, one for the
 * service catalogue and one for both policies. Controls show what the server last returned rather
 * than a local copy: a change is sent, the matching query is invalidated, and the new value comes
 * down as props. So a failed change leaves a switch where it was, and each row keeps only a busy
 * flag of its own.
 */
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { BILLING_ORGANIZATION, type CatalogService, type ServicePolicy } from "#protocol/api/billing.ts";
import type { BillingPolicy, LowBalanceConfig } from "#protocol/api/payment.ts";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { apiService } from "#src/services/api.ts";
import { failureText, inWords } from "#src/services/failureText.ts";
import { formatCredits, formatYuan } from "#src/services/figures.ts";
import { Button } from "#src/ui/button.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { Field } from "#src/ui/input.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { NumberField } from "#src/ui/numberField.tsx";
import { Page, SettingsRow, TitledCard } from "#src/ui/page.tsx";
import { Select } from "#src/ui/select.tsx";
import { PanelLoadingState } from "#src/ui/skeleton.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { toast } from "#src/ui/toast.tsx";
import { billingQueryKeys, useBillingRights, useOrganizationMembership } from "../membership/overview.ts";
import { useCreditPackages } from "../membership/packageDialog.tsx";
import { FormDialog } from "../models/formDialog.tsx";

/** The settings section about the services that the organisation pays for: their prices, and whether they are on. */
export default function OrganizationServiceCatalogPanel() {
  const { t } = useTranslation("settings");
  const organization = useOrganizationStore((state) => state.selectedOrganization);
  return (
    <Page title={t("organizationServices.title")} subtitle={t("organizationServices.subtitle")}>
      {organization && <Services key={organization.id} organization={organization} />}
    </Page>
  );
}

function Services({ organization: { id } }: { organization: Organization }) {
  const { t } = useTranslation("settings");
  const { mayBuy } = useBillingRights();
  // Fetched again on each mount, even when the cache is fresh, since prices and switches can
  // change outside this panel. The key is the one that a row invalidates after a change; if the
  // two differed, switches would keep showing the old state.
  const { data, error, refetch } = useQuery({
    queryKey: billingQueryKeys.of(id, "services"),
    queryFn: () => apiService.call(BILLING_ORGANIZATION.SERVICE_CATALOG(id)),
    refetchOnMount: "always",
  });
  // Only a first load without data gives way to the failure or the skeleton; a failed refetch
  // keeps the rows that are already there.
  if (!data)
    return error ? (
      <LoadFailure
        description={failureText(error, t("common:billing.errors.serviceCatalogFailed"))}
        onRetry={refetch}
      />
    ) : (
      <PanelLoadingState variant="card" rows={3} showHeader={false} />
    );
  return (
    <>
      <TitledCard title={t("organizationServices.list", "服务与价格")}>
        <div className="divide-y divide-line">
          {data.services.map((item) => (
            <ServiceCatalogItemRow
              key={item.service_key}
              organizationId={id}
              item={item}
              mayChange={mayBuy}
            />
          ))}
        </div>
      </TitledCard>
      {mayBuy && <ByItself organizationId={id} />}
    </>
  );
}

interface ServiceCatalogItemRowProps {
  organizationId: string;
  item: CatalogService;
  mayChange: boolean;
}

/**
 * One service as a row. can_switch says whether it can be turned off at all, mayChange whether
 * this person may do it: with both there is a switch, with can_switch alone the state in words,
 * and without can_switch neither.
 */
function ServiceCatalogItemRow({ organizationId, item, mayChange }: ServiceCatalogItemRowProps) {
  const { t } = useTranslation("settings");
  const client = useQueryClient();
  const [isBusy, setIsBusy] = useState(false);
  const { service_key, unit_price, is_enabled, can_switch } = item;
  const { name, description, unit } = useServiceTexts(item);
  // The switch stays disabled from the request until the invalidated query has been fetched again,
  // so it doesn't become usable while still showing the old state. The success toast waits for
  // that as well.
  const turn = async (isOn: boolean) => {
    setIsBusy(true);
    try {
      // Names the one service that was turned and no other: turning off a service with the key
      // "storage" would send { storage: false }. The cast is there because the key is known only
      // at run time.
      const body = { [service_key]: isOn } as Partial<ServicePolicy>;
      await apiService.call(BILLING_ORGANIZATION.SERVICE_POLICY(organizationId), { method: "PATCH", body });
      await client.invalidateQueries({ queryKey: billingQueryKeys.of(organizationId, "services") });
      toast.success(
        isOn ? t("organizationServices.serviceEnabled") : t("organizationServices.serviceDisabledToggle"),
      );
    } catch (error) {
      toastFailure(error, t("organizationServices.updateFailed"));
    }
    // Reached after success and failure alike, as the catch above doesn't throw again; otherwise a
    // failed change would leave the switch disabled.
    setIsBusy(false);
  };
  // A falsy unit_price, such as null, counts as no fixed price. A service that can be switched
  // then says that its pricing is dynamic, and for one that can't, the expression is false and no
  // price is drawn.
  const price = unit_price
    ? t("organizationServices.creditsPerUnit", { price: formatCredits(unit_price), unit })
    : can_switch && t("organizationServices.dynamicPricing");
  return (
    <SettingsRow
      title={name}
      hint={
        <>
          <p>{description}</p>
          {can_switch && mayChange && <p>{t("organizationServices.disableNote")}</p>}
        </>
      }
    >
      <span className="flex items-center gap-4">
        {price && <span className="text-sm text-muted tabular-nums">{price}</span>}
        {can_switch &&
          (mayChange ? (
            <Switch
              aria-label={name}
              checked={is_enabled}
              disabled={isBusy}
              onCheckedChange={(next) => void turn(next)}
            />
          ) : (
            <span>
              {is_enabled ? t("organizationServices.enabled") : t("organizationServices.disabled", "已关闭")}
            </span>
          ))}
      </span>
    </SettingsRow>
  );
}

/** The server's own words for a service that the texts don't know. */
function useServiceTexts({
  service_key,
  ...own
}: CatalogService): Pick<CatalogService, "name" | "description" | "unit"> {
  // Two keys get translated texts; for the others the rest object goes back, which holds the name,
  // description and unit that came with the item.
  const { t } = useTranslation("settings");
  if (service_key === "llm.tokens")
    return {
      name: t("organizationServices.catalog.llm.tokens.name"),
      description: t("organizationServices.aboutModels", "Agent 思考时使用的模型"),
      unit: t("organizationServices.catalog.llm.tokens.unit"),
    };
  if (service_key === "storage")
    return {
      name: t("organizationServices.category.storage"),
      description: t("organizationServices.aboutStorage", "文件、文档和表格"),
      unit: t("organizationServices.catalog.storage.unit"),
    };
  return own;
}

/** What happens without anybody: buying credits, and telling that few are left. */
function ByItself({ organizationId }: { organizationId: string }) {
  // Shown below the services only to those with mayBuy. The top-up row appears once there is a
  // package to buy, while the low-balance row doesn't depend on packages.
  const { t } = useTranslation("settings");
  const { data: overview } = useOrganizationMembership(organizationId);
  const packages = useCreditPackages(organizationId);
  const { data } = useQuery({
    queryKey: billingQueryKeys.of(organizationId, "policies"),
    // Both are fetched together under one key, so saving either refreshes both. If one request
    // fails the whole query fails, and neither is shown from a half-filled result.
    queryFn: async () => {
      const [policy, lowBalance] = await Promise.all([
        apiService.call(BILLING_ORGANIZATION.POLICY(organizationId)),
        apiService.call(BILLING_ORGANIZATION.LOW_BALANCE_CONFIG(organizationId)),
      ]);
      return { policy, lowBalance };
    },
    refetchOnMount: "always",
  });
  // The card stays away while either query has no data, and also when a first load fails: it is an
  // addition to the list above, which has a failure notice of its own.
  if (!data || !overview) return null;
  // what lies in the wallet still buys credits where no new money comes in
  const canTopUp = packages.length > 0;
  return (
    <TitledCard title={t("organizationServices.byItself", "自动处理")}>
      <div className="divide-y divide-line">
        {canTopUp && <AutoTopUp organizationId={organizationId} policy={data.policy} />}
        <LowBalance organizationId={organizationId} config={data.lowBalance} />
      </div>
    </TitledCard>
  );
}

/** Saves what is meant to happen by itself, and shows it as it was saved. */
function usePolicySaving(organizationId: string) {
  const client = useQueryClient();
  // Takes a request that is already under way, not a function that starts one. A rejection passes
  // straight to the caller and skips the refetch, so each caller has to deal with it. On success
  // the promise settles after the policies have been fetched again, which is why callers can clear
  // their busy flag right after it.
  return async (saving: Promise<unknown>) => {
    await saving;
    await client.invalidateQueries({ queryKey: billingQueryKeys.of(organizationId, "policies") });
  };
}

function AutoTopUp({ organizationId, policy }: { organizationId: string; policy: BillingPolicy }) {
  const { t } = useTranslation("settings");
  // Narrower than the mayBuy that shows the card: somebody who may buy but isn't the owner sees
  // whether top-up is on, in words and without controls.
  const { isOwner } = useBillingRights();
  const packages = useCreditPackages(organizationId);
  const save = usePolicySaving(organizationId);
  const [isBusy, setIsBusy] = useState(false);
  const title = t("organizationServices.summary.autoTopupLabel");
  // Sends the whole policy, so both controls pass both fields: the select keeps auto_topup true,
  // and the switch sends the package along even when turning off.
  const change = async (body: BillingPolicy) => {
    setIsBusy(true);
    // The catch turns a failure into a toast and lets the function go on, so the busy flag is
    // cleared in either case.
    await save(
      apiService.call(BILLING_ORGANIZATION.SAVE_POLICY(organizationId), { method: "PUT", body }),
    ).catch((error: unknown) => toastFailure(error, t("billing.errors.saveFailed")));
    setIsBusy(false);
  };
  // The saved package wins, then the first on offer. With package_id null and packages a and b,
  // the select shows a and turning the switch on saves a, so top-up isn't turned on without a
  // package while one exists.
  const packageId = policy.package_id ?? packages[0]?.id ?? null;
  return (
    <SettingsRow
      title={title}
      hint={
        isOwner
          ? t("organizationServices.topUpHint", "credits 用完时，从现金钱包自动购买一个资源包。")
          : t("organizationServices.summary.autoTopupReadonlyDescription")
      }
    >
      {isOwner ? (
        <span className="flex items-center gap-3">
          {policy.auto_topup && (
            <Select
              aria-label={t("billing.cash.type.purchaseCreditPackage")}
              value={packageId ?? undefined}
              disabled={isBusy}
              onValueChange={(package_id) => void change({ auto_topup: true, package_id })}
              options={packages.map(({ id, name, price }) => ({
                value: id,
                label: `${name} · ${formatYuan(price)}`,
              }))}
            />
          )}
          <Switch
            aria-label={title}
            checked={policy.auto_topup}
            disabled={isBusy}
            onCheckedChange={(auto_topup) => void change({ auto_topup, package_id: packageId })}
          />
        </span>
      ) : (
        <span className="text-muted">
          {policy.auto_topup
            ? t("organizationServices.summary.autoTopupOn")
            : t("organizationServices.summary.autoTopupOff")}
        </span>
      )}
    </SettingsRow>
  );
}

function LowBalance({ organizationId, config }: { organizationId: string; config: LowBalanceConfig }) {
  const { t } = useTranslation("settings");
  const save = usePolicySaving(organizationId);
  const [isEditing, setIsEditing] = useState(false);
  // Covers the switch alone; saving from the dialog goes through put without touching it.
  const [isBusy, setIsBusy] = useState(false);
  const title = t("organizationServices.summary.lowBalanceLabel");
  // Shared by the switch and the dialog, and leaves rejections to them: the switch shows a toast,
  // the dialog passes the error on from its submit.
  const put = (body: LowBalanceConfig) =>
    save(
      apiService.call(BILLING_ORGANIZATION.SAVE_LOW_BALANCE_CONFIG(organizationId), { method: "PUT", body }),
    );
  const turn = async (enabled: boolean) => {
    setIsBusy(true);
    // Spreading config keeps the thresholds: turning off with warning "100" and critical "20"
    // sends both again, and turning on later finds them unchanged.
    await put({ ...config, enabled }).catch((error: unknown) =>
      toastFailure(error, t("billing.errors.saveFailed")),
    );
    setIsBusy(false);
  };
  return (
    <SettingsRow
      title={title}
      hint={
        <>
          <p>{t("organizationServices.whoIsTold", "所有者和管理员会收到通知。")}</p>
          {config.enabled && (
            <p>
              {t("organizationServices.summary.lowBalanceDescription", {
                warning: formatCredits(config.warning),
                critical: formatCredits(config.critical),
              })}
            </p>
          )}
        </>
      }
    >
      <span className="flex items-center gap-3">
        {config.enabled && (
          <Button size="small" onClick={() => setIsEditing(true)}>
            {t("organizationServices.changeThresholds", "更改")}
          </Button>
        )}
        <Switch
          aria-label={title}
          checked={config.enabled}
          disabled={isBusy}
          onCheckedChange={(next) => void turn(next)}
        />
      </span>
      {isEditing && <ThresholdsDialog config={config} onSave={put} onClose={() => setIsEditing(false)} />}
    </SettingsRow>
  );
}

interface ThresholdsDialogProps {
  config: LowBalanceConfig;
  /**
   * Must reject when saving fails, as the dialog learns of a failure in no other way.
   */
  onSave: (config: LowBalanceConfig) => Promise<void>;
  onClose: () => void;
}

function ThresholdsDialog({ config, onSave, onClose }: ThresholdsDialogProps) {
  const { t } = useTranslation("settings");
  // The thresholds travel as strings and are numbers only in here. They are read once on mount;
  // since the dialog is mounted anew at each opening, it starts from the saved values, and a
  // refetch meanwhile doesn't overwrite what is being typed.
  const [warning, setWarning] = useState(Number(config.warning));
  const [critical, setCritical] = useState(Number(config.critical));
  const submit = async () => {
    // Checked before any request goes out. Equal values pass: warning 20 with critical 20 is
    // saved, warning 20 with critical 50 is refused.
    if (critical > warning)
      throw new Error(t("organizationServices.thresholdsWrong", "严重提醒不能高于预警。"));
    // enabled can be fixed at true because the button that opens this dialog exists only while the
    // warning is on.
    await inWords(
      onSave({ enabled: true, warning: String(warning), critical: String(critical) }),
      t("billing.errors.saveFailed"),
    );
  };
  // The label also serves as the React key, so the two must differ. Entries are rounded to whole
  // credits on their way into the state, 12.5 becoming 13.
  const fields = [
    { label: t("organizationServices.warning", "预警（credits）"), value: warning, onChange: setWarning },
    { label: t("organizationServices.critical", "严重（credits）"), value: critical, onChange: setCritical },
  ];
  return (
    <FormDialog
      title={t("organizationServices.summary.lowBalanceLabel")}
      submitText={t("settings.actions.save")}
      onSubmit={submit}
      onClose={onClose}
    >
      <div className="flex gap-3">
        {fields.map(({ label, value, onChange }) => (
          <Field key={label} label={label} className="flex-1">
            <NumberField
              min={0}
              max={999_999_999}
              value={value}
              onChange={(next) => onChange(Math.round(next))}
            />
          </Field>
        ))}
      </div>
    </FormDialog>
  );
}
