import { resourceAddress, type ResourceType } from "#protocol/api/resource.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { BackendRefusal, type OwnRequests } from "../../requests/ownRequests.ts";
import type { RunRef } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";

/** What tools make lies where the run works; in a project all its members find it there. */
export function placeOf({ session, options }: RunRef) {
  const space_id = options.spaceId ?? options.workspaceId;
  return { organization_id: session.organizationId, ...(space_id && { space_id }) };
}

/** The same for something new: where people do without an app, their agents do, too. */
export async function placeForNew(
  requests: Pick<OwnRequests, "call">,
  type: ResourceType,
  { run, signal }: { run: RunRef; signal: AbortSignal },
) {
  const place = placeOf(run);
  if (!place.space_id) return place;
  const settings = await requests
    .call(run.session.userId, WORKSPACE.READ_APP_SETTINGS(place.space_id), { method: "GET", signal })
    // whatever is wrong with the place, making something there will say
    .catch(() => undefined);
  if (settings?.disabled_apps.includes(type))
    throw new ToolFailure(
      "permission_denied",
      "The person has switched this app off for the workspace. Make a file instead, or tell them where it fails.",
    );
  return place;
}

/** The link in an agent's answer by which the person opens a resource. */
export const linkTo: (type: ResourceType, id: string) => string = resourceAddress;

/** Throws in the backend's words, which say what to do. `what` is a word for it, such as "document". */
export function explainAs(what: string) {
  return (error: unknown): never => {
    if (!(error instanceof BackendRefusal)) throw error;
    const { status, message } = error;
    if (status === 404)
      throw new ToolFailure("resource_not_found", `There is no such ${what}, or not any more.`);
    if (status === 403)
      throw new ToolFailure("permission_denied", `The person may not do this with the ${what} themselves.`);
    throw new ToolFailure(status < 500 ? "invalid_param_format" : "upstream_error", message);
  };
}
