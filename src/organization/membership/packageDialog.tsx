/*
 * Sells credit packages and extensions and takes money for the cash wallet; each dialog ends by
 * handing the order it created to onOrder, and payment itself happens elsewhere. Packages and
 * extensions are mapped to one shape with a ready-made text of what they hold, and share
 * PackageDialog, which keeps the choice and awaits the order function it is given. The cash dialog
 * checks a typed amount instead. Both lists are cached under the organisation's billing keys, so
 * marking those stale refreshes them too.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { BILLING_ORGANIZATION } from "#protocol/api/billing.ts";
import { type ExtensionRecord, type OrderRecord, WALLET } from "#protocol/api/payment.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { apiService } from "#src/services/api.ts";
import { inWords } from "#src/services/failureText.ts";
import { formatCredits, formatYuan } from "#src/services/figures.ts";
import { RadioGroup } from "#src/ui/choice.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { FormDialog } from "../models/formDialog.tsx";
import { ALLOWANCE_LABELS, ALLOWANCE_NAMES, formatAllowance, typedAmount } from "./amounts.ts";
import { billingQueryKeys } from "./overview.ts";

interface BuyDialogProps {
  organizationId: string;
  onOrder: (order: OrderRecord) => void;
  onClose: () => void;
}

/**
 * Turns the number of credits into the text PackageDialog shows and passes the other fields on.
 * The organisation travels in the request body here, while the extension purchases put it into the
 * endpoint.
 */
export function CreditPackagesDialog({ organizationId, onOrder, onClose }: BuyDialogProps) {
  const { t } = useTranslation("settings");
  const packages = useCreditPackages(organizationId);
  return (
    <PackageDialog
      title={t("membership.buy.credits", "购买 credits")}
      whatFailed={t("membership.errors.rechargeFailed")}
      packages={packages.map(({ credits, ...pack }) => ({
        ...pack,
        holds: `${formatCredits(credits)}${t("membership.units.credits")}`,
      }))}
      order={(package_id) =>
        apiService.call(WALLET.RECHARGE, { body: { package_id, organization_id: organizationId } })
      }
      onOrder={onOrder}
      onClose={onClose}
    />
  );
}

/** Sells more members, storage or other things than the plan allows. */
export function ExtensionsDialog({ organizationId, onOrder, onClose }: BuyDialogProps) {
  const { t } = useTranslation("settings");
  const describe = useExtensionText();
  const extensions = useExtensions(organizationId);
  return (
    <PackageDialog
      title={t("membership.buy.extension", "购买扩容包")}
      whatFailed={t("membership.errors.addonPurchaseFailed")}
      packages={extensions.map((extension) => ({
        ...extension,
        holds: `${describe(extension.adds)} · ${t("billing.tx.detail.monthsValue", { n: extension.months })}`,
      }))}
      order={(package_id) => {
        // Addons and storage arrive as one list, but are bought at different endpoints, so the
        // flag set by useExtensions decides. An id that isn't in the list counts as an addon.
        const isStorage = extensions.find(({ id }) => id === package_id)?.isStorage;
        const purchase = isStorage
          ? BILLING_ORGANIZATION.STORAGE_PACKAGE_PURCHASE
          : BILLING_ORGANIZATION.ADDON_PACKAGE_PURCHASE;
        return apiService.call(purchase(organizationId), { body: { package_id } });
      }}
      onOrder={onOrder}
      onClose={onClose}
    />
  );
}

/** Pays money in for whatever is bought by itself later on. */
export function CashRechargeDialog({ organizationId, onOrder, onClose }: BuyDialogProps) {
  const { t } = useTranslation("settings");
  const [typed, setTyped] = useState("");
  const submit = async () => {
    // Whatever typedAmount answers with something falsy stops here, before an order is created.
    const amount = typedAmount(typed);
    if (!amount) throw new Error(t("membership.buy.amountInvalid", "请输入金额，例如 100 或 19.90"));
    // The request starts here; inWords below waits for it and supplies the wording for a failure.
    // onOrder therefore runs only with an order that exists.
    const buying = apiService.call(WALLET.ORGANIZATION_CASH_WALLET_RECHARGE(organizationId), {
      body: { amount_cny: amount },
    });
    onOrder(await inWords(buying, t("billing.cashWallet.recharge.createFailed")));
  };
  return (
    <FormDialog
      title={t("membership.buy.cash", "充值现金钱包")}
      submitText={t("membership.change.pay")}
      onSubmit={submit}
      onClose={onClose}
    >
      <Field label={t("membership.buy.amount", "金额（元）")}>
        <Input
          inputMode="decimal"
          autoComplete="off"
          value={typed}
          placeholder="100"
          onChange={({ target }) => setTyped(target.value)}
        />
      </Field>
    </FormDialog>
  );
}

/**
 * Has no organizationId: the callers have already bound it into their order function.
 */
interface PackageDialogProps extends Omit<BuyDialogProps, "organizationId"> {
  title: string;
  whatFailed: string;
  packages: { id: string; name: string; price: string; holds: string }[];
  order: (packageId: string) => Promise<OrderRecord>;
}

function PackageDialog({ title, whatFailed, packages, order, onOrder, onClose }: PackageDialogProps) {
  const { t } = useTranslation("settings");
  const [chosen, setChosen] = useState<string>();
  // Falls back to the first package for as long as nobody has chosen, so one can pay without a
  // click. Working it out on each render matters: the list is empty while it loads, and a state
  // initialised from it would stay undefined.
  const packageId = chosen ?? packages[0]?.id;
  return (
    <FormDialog
      title={title}
      submitText={t("membership.change.pay", "去付款")}
      onSubmit={async () => {
        // With an empty list there is no id, and submitting creates no order.
        if (packageId) onOrder(await inWords(order(packageId), whatFailed));
      }}
      onClose={onClose}
    >
      <RadioGroup
        look="rows"
        aria-label={title}
        value={packageId}
        onValueChange={setChosen}
        options={packages.map(({ id, name, price, holds }) => ({
          value: id,
          label: name,
          // many are named after what they hold
          description: holds === name ? undefined : holds,
          aside: <span className="text-base text-foreground tabular-nums">{formatYuan(price)}</span>,
        }))}
      />
    </FormDialog>
  );
}

/**
 * Gives an empty list while loading and after a failure as well, so callers can't tell these from
 * having no packages. The key names the organisation although the request doesn't.
 */
export function useCreditPackages(organizationId: string) {
  const { data = [] } = useQuery({
    queryKey: billingQueryKeys.of(organizationId, "packages"),
    queryFn: () => apiService.call(WALLET.PACKAGES),
  });
  return data;
}

/**
 * Loads addons and storage packages together and marks each with where it came from. If either
 * request fails, neither list is shown.
 */
export function useExtensions(organizationId: string) {
  // An organisation that isn't in the store doesn't count as personal, so it gets the full list.
  const isPersonal = useOrganizationStore(
    ({ organizations }) => organizations.find(({ id }) => id === organizationId)?.type === "personal",
  );
  const { data = [] } = useQuery({
    queryKey: billingQueryKeys.of(organizationId, "extensions"),
    queryFn: async () => {
      const [addons, storage] = await Promise.all([
        apiService.call(BILLING_ORGANIZATION.ADDON_PACKAGES),
        apiService.call(BILLING_ORGANIZATION.STORAGE_PACKAGES),
      ]);
      return [
        ...addons.map((one) => ({ ...one, isStorage: false })),
        ...storage.map((one) => ({ ...one, isStorage: true })),
      ];
    },
  });
  // Filtered after the cache, so a change of the account's type takes effect without another
  // request. For a personal account, an extension that adds 5 members and nothing else is dropped,
  // while one that adds members and storage stays.
  return isPersonal ? data.filter((extension) => !isForTeams(extension)) : data;
}

/** Whether an extension makes room for others, which a personal account has no use for. */
const isForTeams = ({ adds }: Pick<ExtensionRecord, "adds">): boolean =>
  ALLOWANCE_NAMES.every((name) => name === "max_members" || !adds[name]);

/** What an extension adds: "Members +5 · Storage +50 GB". */
export function useExtensionText() {
  const { t } = useTranslation("settings");
  // Returns a function rather than a text, so that one call of the hook serves a whole list of
  // extensions.
  return (adds: ExtensionRecord["adds"]) =>
    ALLOWANCE_NAMES.flatMap((name) => {
      // Zero, null and missing amounts give an empty array, which flatMap removes; so no separator
      // is left over between the parts.
      const more = adds[name];
      return more ? [`${t(ALLOWANCE_LABELS[name])} +${formatAllowance(name, more)}`] : [];
    }).join(" · ");
}
