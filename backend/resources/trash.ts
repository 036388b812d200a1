/*
 * Serves the trash of organizations and spaces, and the steps of single things into it, out of it
 * and away for good. Each request settles who asks and which things are meant, then leaves the
 * work to the bin and the lists. Beside the requests a cleaning runs at the start and again after
 * every `DAY`; the returned function ends it.
 */
import type { Context } from "hono";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { RESOURCE_TRASH, type ResourceType } from "#protocol/api/resource.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { requireOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readQuery, route } from "../core/http.ts";
import { inSlices } from "../core/slices.ts";
import { DAY } from "../core/time.ts";
import { admit } from "../organizations/rights.ts";
import { removeAll, removeItem, removeTrashedBefore, restoreItem, trashItem } from "./bin.ts";
import { listTrash, listTrashed, trashQuery } from "./lists.ts";
import { findItemOf, placeOf } from "./rows.ts";
import type { ItemRow } from "./schema.ts";
import { admitToSpace } from "./spaces.ts";

/** How long things stay in the trash; the windows count it down. */
const KEPT_TIME = 30 * DAY;

/** The trash of every kind. Answers what ends its daily cleaning. */
export function trash(backend: Backend): () => Promise<void> {
  const { api, db, sessions, now } = backend;

  api.get(route(ORGANIZATION.TRASH, "id"), (c) => {
    const { id, userId } = admit(backend, c);
    const query = readQuery(c, trashQuery);
    return answer<typeof ORGANIZATION.TRASH>(c, listTrash(backend, userId, { organizationId: id }, query));
  });

  api.get(route(WORKSPACE.TRASH, "id"), (c) => {
    // Whoever is less than an editor in the space gets NOT_FOUND. What is left beside `userId`,
    // the space and its organization, is the scope of the list.
    const { userId, ...scope } = admitToSpace(backend, c, "editor");
    return answer<typeof WORKSPACE.TRASH>(c, listTrash(backend, userId, scope, readQuery(c, trashQuery)));
  });

  api.post(route(ORGANIZATION.TRASH_EMPTY, "id"), async (c) => {
    const { id, userId } = admit(backend, c);
    // The list is taken before anything is removed, so the answer counts what was found at that
    // moment; things trashed during the removal stay out of it.
    const all = listTrashed(backend, userId, { organizationId: id });
    await inSlices(removeAll(backend, userId, all));
    return answer<typeof ORGANIZATION.TRASH_EMPTY>(c, { deleted: all.length });
  });

  api.post(route(WORKSPACE.TRASH_EMPTY, "id"), async (c) => {
    const { userId, ...scope } = admitToSpace(backend, c, "editor");
    const all = listTrashed(backend, userId, scope);
    await inSlices(removeAll(backend, userId, all));
    return answer<typeof WORKSPACE.TRASH_EMPTY>(c, { deleted: all.length });
  });

  for (const [type, endpoints] of Object.entries(RESOURCE_TRASH) as [
    keyof typeof RESOURCE_TRASH,
    (typeof RESOURCE_TRASH)["kivdoc"],
  ][])
    serve(
      type,
      route(endpoints.TRASH, "id"),
      route(endpoints.RESTORE, "id"),
      route(endpoints.PERMANENT, "id"),
    );
  // Files have the organization in their path as well, so "id" is the file here, and `requested`
  // compares the organization with the item's own.
  serve(
    "file",
    route(ORGANIZATION.FILE_TRASH, "organizationId", "id"),
    route(ORGANIZATION.FILE_RESTORE, "organizationId", "id"),
    route(ORGANIZATION.FILE_PERMANENT, "organizationId", "id"),
  );

  let cleaning = clean();
  const timer = setInterval(() => (cleaning = clean()), DAY);
  return async () => {
    // The timer goes first, so that no new run begins during the wait for the current one.
    clearInterval(timer);
    await cleaning;
  };

  /** Serves an address with and without a slash at the end: some callers have one. */
  function serve(type: ResourceType, toTrash: string, toRestore: string, toRemove: string) {
    for (const path of bothForms(toTrash))
      api.post(path, (c) => {
        trashItem(backend, sessions.actor(c.req), requested(c, type));
        return answer(c);
      });
    for (const path of bothForms(toRestore))
      api.post(path, (c) => {
        restoreItem(backend, sessions.actor(c.req), requested(c, type));
        return answer(c);
      });
    for (const path of bothForms(toRemove))
      api.delete(path, (c) => {
        const { userId } = sessions.signedIn(c.req);
        const item = requested(c, type);
        // Rights come before the state: somebody who is no manager is refused without learning
        // whether the thing is in the trash.
        requireOn(backend, userId, placeOf(item), "manager");
        // what still lies in the lists goes to the trash first
        if (item.state !== "trashed") throw failure("VERSION_CONFLICT");
        removeItem(backend, userId, item);
        return answer(c);
      });
  }

  function requested(c: Context, type: ResourceType): ItemRow {
    const item = findItemOf(db, type, pathId(c, "id"));
    const organizationId = c.req.param("organizationId");
    // On paths without an organization the parameter is undefined and the comparison is left out.
    // A thing of another organization gets the same answer as one that doesn't exist.
    if (!item || (organizationId && item.organization_id !== organizationId)) throw failure("NOT_FOUND");
    return item;
  }

  async function clean() {
    try {
      // The limit moves with the clock: a run on day 40 passes on the start of day 10.
      await inSlices(removeTrashedBefore(backend, now() - KEPT_TIME));
    } catch (error) {
      // The error ends here, so neither the timer's run nor the wait at closing rejects; the next
      // run tries again.
      console.error("[backend] the trash could not be emptied of what is old:", error);
    }
  }
}

/**
 * "/a" and "/a/" both give "/a" and "/a/", whichever form the route had.
 */
const bothForms = (path: string) => [path.replace(/\/$/, ""), `${path.replace(/\/$/, "")}/`];
