/*
 * Answers which services an organisation has, lists them with their prices and keeps the switch
 * for those that can be turned off. A service is off while services_off holds a row for it, and
 * the guard, the catalogue and the switching route all ask isOn for that. The guard throws, so
 * requireUse calls it first, before it looks at budgets or credits.
 */
import { z } from "zod";
import { BILLING_ORGANIZATION, type CatalogService, type ServicePolicy } from "#protocol/api/billing.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";
import { textIn } from "../core/failure.ts";
import { answer, languageOf, readBody, route } from "../core/http.ts";
import { admit } from "../organizations/rights.ts";
import { sellsCredits } from "./books/plans.ts";
import { billingFailure } from "./failures.ts";

/**
 * The body may leave the key out, but any other key is refused. The loop in the patch route can
 * therefore write no service that the catalogue marks as not switchable, such as storage.
 */
const policy = z.strictObject({ "llm.tokens": z.boolean() }).partial();

/** Refuses what the organisation has switched off. */
export function requireService(backend: Backend, organizationId: string, service: keyof ServicePolicy): void {
  if (!isOn(backend, organizationId, service))
    throw billingFailure("SERVICE_DISABLED", {
      data: { service_key: service, organization_id: organizationId },
    });
}

export function serviceRoutes(backend: Backend): void {
  const { api, db, terms } = backend;

  // whatever is not listed has no service behind it
  api.get(route(ORGANIZATION.SERVICES, "id"), (c) => {
    const { id } = admit(backend, c);
    // whoever takes payments away hides nobody's credits
    const hasBooks = () => Boolean(db.get`SELECT 1 FROM ledger WHERE organization_id = ${id} LIMIT 1`);
    return answer<typeof ORGANIZATION.SERVICES>(c, {
      services: {
        daemon_control: { enabled: true },
        billing: { enabled: sellsCredits(terms) || hasBooks() },
        payments: { enabled: Boolean(terms.payments) },
      },
    });
  });

  api.get(route(BILLING_ORGANIZATION.SERVICE_CATALOG, "id"), (c) => {
    const { id } = admit(backend, c);
    const say = (zh: string, en: string) => textIn(languageOf(c), { zh, en });
    // One unit price is shown only where all models share it: input prices 2 and 2 leave one
    // entry, 2 and 3 leave two and no unit_price, and no models at all leave none either.
    const prices = new Set(terms.models.map(({ price }) => price.input));
    const services: CatalogService[] = [
      {
        service_key: "llm.tokens",
        name: say("AI 对话", "AI chat"),
        description: say("Agent 使用的模型", "The models that agents think with"),
        unit: "1,000 tokens",
        ...(prices.size === 1 && { unit_price: [...prices][0]! }),
        is_enabled: isOn(backend, id, "llm.tokens"),
        can_switch: true,
      },
      {
        service_key: "storage",
        name: say("存储", "Storage"),
        description: say("文件、文档和表格", "Files, documents, and tables"),
        unit: "GB",
        is_enabled: true,
        can_switch: false,
      },
    ];
    return answer<typeof BILLING_ORGANIZATION.SERVICE_CATALOG>(c, { services });
  });

  api.patch(route(BILLING_ORGANIZATION.SERVICE_POLICY, "id"), async (c) => {
    const wanted = await readBody(c, policy);
    const { id } = admit(backend, c, "admin");
    // Turning on deletes the row and turning off adds one. An empty body changes nothing, and the
    // answer then tells the state as the table has it.
    for (const [service, on] of Object.entries(wanted))
      if (on) db.run`DELETE FROM services_off WHERE organization_id = ${id} AND service_key = ${service}`;
      else
        db.run`INSERT OR IGNORE INTO services_off (organization_id, service_key) VALUES (${id}, ${service})`;
    return answer<typeof BILLING_ORGANIZATION.SERVICE_POLICY>(c, {
      "llm.tokens": isOn(backend, id, "llm.tokens"),
    });
  });
}

/**
 * No row means on, so an organisation that has never chosen anything has its services running.
 */
const isOn = ({ db }: Backend, organizationId: string, service: string): boolean =>
  !db.get`SELECT 1 FROM services_off WHERE organization_id = ${organizationId} AND service_key = ${service}`;
