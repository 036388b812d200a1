import type { BillingPolicy, LowBalanceConfig } from "#protocol/api/payment.ts";
import type { Backend } from "../../core/backend.ts";
import { notify } from "../../notifications/notify.ts";
import { fenOf, partsOf, textOf } from "../amounts.ts";
import { tellChange } from "./changes.ts";
import { creditsUnspent } from "./holds.ts";
import { balanceOf, book } from "./ledger.ts";
import { addLot } from "./lots.ts";
import { isKnownPrice } from "./prices.ts";

interface Wishes {
  topup_package_id: string | null;
  /** The price of a top-up when somebody chose it, in fen. */
  topup_price: number | null;
  warns: number;
  warning: number;
  critical: number;
  told: number;
}

/** What holds until somebody says otherwise. */
const AT_FIRST: Wishes = {
  topup_package_id: null,
  topup_price: null,
  warns: 1,
  warning: partsOf("100"),
  critical: partsOf("20"),
  told: 0,
};

export function policyOf(backend: Backend, organizationId: string): BillingPolicy {
  const package_id = topUpPackage(backend, organizationId)?.id ?? null;
  return { auto_topup: package_id !== null, package_id };
}

/** The package that the organisation tops up with; nothing any more once it isn't for sale. */
function topUpPackage(backend: Backend, organizationId: string) {
  const { topup_package_id } = wishesOf(backend, organizationId);
  return backend.terms.credit_packages.find(({ id }) => id === topup_package_id);
}

export function savePolicy(backend: Backend, organizationId: string, policy: BillingPolicy): void {
  const pack = backend.terms.credit_packages.find(({ id }) => policy.auto_topup && id === policy.package_id);
  save(backend, organizationId, {
    topup_package_id: pack?.id ?? null,
    topup_price: pack ? fenOf(pack.price) : null,
  });
}

export function lowBalanceOf(backend: Backend, organizationId: string): LowBalanceConfig {
  const { warns, warning, critical } = wishesOf(backend, organizationId);
  return { enabled: Boolean(warns), warning: textOf(warning), critical: textOf(critical) };
}

export const saveLowBalance = (backend: Backend, organizationId: string, wanted: LowBalanceConfig): void =>
  save(backend, organizationId, {
    warns: Number(wanted.enabled),
    warning: partsOf(wanted.warning),
    critical: partsOf(wanted.critical),
    told: 0,
  });

/** Buys one package of credits from the cash wallet, where the owner wants that and there is enough. */
export function topUp(backend: Backend, organizationId: string): void {
  const pack = topUpPackage(backend, organizationId);
  if (!pack) return;
  const { name: description } = pack;
  const price = fenOf(pack.price);
  const { db } = backend;
  if (!isKnownTopUp(backend, organizationId, pack)) return;
  db.transaction(() => {
    if (balanceOf(backend, organizationId, "cash") < price) return;
    const { count } = db.get<{ count: number }>`SELECT count(*) AS count FROM ledger
      WHERE organization_id = ${organizationId} AND account = 'cash'`!;
    const cause = `${organizationId}/topup/${count}`;
    book(backend, "cash", "llm_auto_topup", { organizationId, amount: -price, cause, description });
    addLot(backend, { type: "recharge", organizationId, amount: partsOf(pack.credits), cause, description });
    tellChange(backend, organizationId);
  });
}

/** Owners hear that their package costs more before any is bought at that price. */
export function tellRaisedTopUps(backend: Backend): void {
  const wishes = backend.db.all<{ organization_id: string }>`SELECT organization_id FROM billing_wishes
    WHERE topup_package_id IS NOT NULL`;
  for (const { organization_id } of wishes) {
    const pack = topUpPackage(backend, organization_id);
    if (pack) isKnownTopUp(backend, organization_id, pack);
  }
}

/** Agents at work don't wait for days: it is enough that their owner was told. */
function isKnownTopUp(
  backend: Backend,
  organizationId: string,
  { id, name, price }: Backend["terms"]["credit_packages"][number],
): boolean {
  const [now, agreed] = [fenOf(price), wishesOf(backend, organizationId).topup_price];
  const cause = `${organizationId}/topup/${id}`;
  return isKnownPrice(backend, { organizationId, cause, name, price: now, agreed: agreed ?? now }, 0);
}

/** Owner and admins hear of each threshold once, until there is more again. */
export function warnOfBalance(backend: Backend, organizationId: string): void {
  const { warns, warning, critical, told } = wishesOf(backend, organizationId);
  const left = creditsUnspent(backend, organizationId);
  const level = left <= critical ? 2 : left <= warning ? 1 : 0;
  if (level === told) return;
  save(backend, organizationId, { told: level });
  if (!warns || level < told) return;
  const people = backend.db.all<{ user_id: string }>`SELECT user_id FROM members
    WHERE organization_id = ${organizationId} AND role IN ('owner', 'admin')`;
  const credits = textOf(Math.max(0, Math.floor(left / 1_000_000) * 1_000_000));
  for (const { user_id } of people)
    notify(backend, user_id, {
      type: "billing.low_balance",
      title:
        level === 2
          ? { zh: "组织的 credits 即将用完", en: "Your organization is almost out of credits" }
          : { zh: "组织的 credits 不多了", en: "Your organization is running low on credits" },
      body: { zh: `还剩 ${credits} credits。`, en: `Credits left: ${credits}.` },
      metadata: { organization_id: organizationId, credits, is_critical: level === 2 },
      organizationId,
      key: `low-balance/${organizationId}`,
    });
}

const wishesOf = ({ db }: Backend, organizationId: string): Wishes =>
  db.get<Wishes>`SELECT * FROM billing_wishes WHERE organization_id = ${organizationId}` ?? AT_FIRST;

function save(backend: Backend, organizationId: string, changes: Partial<Wishes>): void {
  const { topup_package_id, topup_price, warns, warning, critical, told } = {
    ...wishesOf(backend, organizationId),
    ...changes,
  };
  // an agent may still have been at work when its organisation was deleted
  backend.db.run`INSERT OR REPLACE INTO billing_wishes
      (organization_id, topup_package_id, topup_price, warns, warning, critical, told)
    SELECT id, ${topup_package_id}, ${topup_price}, ${warns}, ${warning}, ${critical}, ${told} FROM organizations
      WHERE id = ${organizationId}`;
}
