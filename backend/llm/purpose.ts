import { z } from "zod";
import { USAGE_SCENES, type UsePurpose } from "#protocol/api/billing.ts";
import type { Backend } from "../core/backend.ts";
import { requireRole } from "../organizations/rights.ts";
import type { ProviderRow } from "./providers.ts";

const id = z.string().min(1).max(200);
const purpose = z.object({
  organization_id: id.optional().catch(undefined),
  scene: z.enum(USAGE_SCENES).catch("other"),
  session_id: id.optional().catch(undefined),
  run_id: id.optional().catch(undefined),
});

/** What a request to a model is for, as its sender says. */
export function purposeOf(
  backend: Backend,
  userId: string,
  provider: ProviderRow,
  header: string | string[] | undefined,
): UsePurpose {
  const { organization_id: named, ...about } = purpose.parse(parsed(header));
  if (provider.organization_id !== null) return { organization_id: provider.organization_id, ...about };
  // it belongs to no organisation, so that somebody has to say which one pays
  const organization_id = named ?? backend.sessions.organizationsOf(userId)[0] ?? "";
  requireRole(backend, organization_id, userId);
  return { organization_id, ...about };
}

function parsed(header: string | string[] | undefined): unknown {
  try {
    return Object(JSON.parse(String(header)));
  } catch {
    return {};
  }
}
