import type { Backend } from "../../core/backend.ts";
import { DAY } from "../../core/time.ts";
import { notify } from "../../notifications/notify.ts";
import { yuanOf } from "../amounts.ts";

/** Less than a plan outlasts its end, so that none is lost over a price that was raised at the last moment. */
const HEARD_BEFORE = 3 * DAY;

/** Something that is paid from the cash wallet without anybody's pressing a button. */
export interface OwnPayment {
  organizationId: string;
  /** The cause of the payment as it will stand in the books. */
  cause: string;
  name: string;
  /** The price in fen. */
  price: number;
  /** What somebody has agreed to, in fen. */
  agreed: number;
}

/**
 * Whether the owner knows the price. Nobody pays more by itself who hasn't heard of it long enough before: asking makes
 * them hear.
 */
export function isKnownPrice(
  backend: Backend,
  { organizationId, cause, name, price, agreed }: OwnPayment,
  heardBefore = HEARD_BEFORE,
): boolean {
  if (price <= agreed) return true;
  const { db, now } = backend;
  const { at } = db.get<{ at: number | null }>`SELECT min(told_at) AS at FROM raised_prices
    WHERE cause = ${cause} AND price >= ${price}`!;
  if (at !== null) return at + heardBefore <= now();
  const owner = db.get<{ owner_id: string }>`SELECT owner_id FROM organizations WHERE id = ${organizationId}`;
  if (!owner) return false;
  db.run`INSERT INTO raised_prices (cause, price, told_at) VALUES (${cause}, ${price}, ${now()})`;
  const [amount, before] = [yuanOf(price), yuanOf(agreed)];
  notify(backend, owner.owner_id, {
    type: "billing.price_raised",
    title: { zh: `「${name}」涨价了`, en: `“${name}” costs more now` },
    body: {
      zh: `下次自动付款将从现金钱包支付 ¥${amount}，原价 ¥${before}。`,
      en: `The next automatic payment from the cash wallet will be ¥${amount} instead of ¥${before}.`,
    },
    metadata: { organization_id: organizationId, name, amount, before },
    organizationId,
    key: `price/${cause}`,
  });
  return false;
}
