/*
 * Takes a message about a changed organisation, reads a patch from its untyped payload and applies
 * that to the store. A payload without a usable id is dropped silently.
 */
import { isRecord } from "#src/bridge/values.ts";
import { createLogger } from "#src/services/log.ts";
import { type OrganizationProfilePatch, useOrganizationStore } from "../organizationStore.ts";

const log = createLogger("OrganizationProfile");
const SHOWN_ID_LENGTH = 8;

/** Somebody has changed an organisation's name, look or settings: they show here at once. */
export function handleOrganizationUpdatedEnvelope(payload: unknown): void {
  const patch = readPatch(payload);
  if (!patch) return;
  const shownId = patch.id.slice(0, SHOWN_ID_LENGTH);
  log.info("organization.updated organization=%s name=%s", shownId, patch.name ?? "(unchanged)");
  useOrganizationStore.getState().applyOrganizationProfileUpdate(patch);
}

function readPatch(payload: unknown): OrganizationProfilePatch | undefined {
  const fields = isRecord(payload) ? payload : {};
  const { organization_id: id, settings } = fields;
  if (typeof id !== "string" || !id.trim()) return undefined;
  // Only texts that were really sent enter the patch, since a key with `undefined` could overwrite
  // a stored value. An empty text counts as sent, so a description can be emptied.
  const texts = ["name", "description", "icon", "updated_at"].filter(
    (name) => typeof fields[name] === "string",
  );
  return {
    id: id.trim(),
    ...Object.fromEntries(texts.map((name) => [name, fields[name]])),
    ...(isRecord(settings) && { settings }),
  };
}
