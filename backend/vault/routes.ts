/*
 * Serves a signed-in person's vault over HTTP: list, add or replace, read and delete. Each handler
 * first takes the user id from the session and passes it to the vault functions, which limit their
 * SQL by it. Listing answers with masks; the read route alone hands out plain values.
 */
import { z } from "zod";
import { VAULT } from "#protocol/api/vault.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { VAULT_MIGRATIONS } from "./schema.ts";
import { dropFromVault, listVault, putInVault, readVault } from "./vault.ts";

const name = z.string().trim().min(1).max(200);

/**
 * `values` needs at least one pair, so `{}` is refused, while `service_name` may be empty.
 */
const requests = {
  list: z.object({ category: z.string().optional() }),
  add: z.object({
    id: z.string().optional(),
    category: name,
    display_name: name,
    service_name: z.string().trim().max(200),
    values: z
      .record(z.string().min(1).max(200), z.string().min(1).max(20_000))
      .refine((values) => Object.keys(values).length > 0),
  }),
};

/** Each person's keys and passwords for other services. */
export const vault: BackendPart = (backend) => {
  const { api, db, sessions } = backend;
  // Runs before the routes are added, as their queries need the table.
  db.migrate("vault", VAULT_MIGRATIONS);

  api.get(VAULT.LIST, (c) => {
    const { userId } = sessions.signedIn(c.req);
    return answer<typeof VAULT.LIST>(c, listVault(backend, userId, readQuery(c, requests.list).category));
  });

  api.post(VAULT.ADD, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    return answer<typeof VAULT.ADD>(c, putInVault(backend, userId, await readBody(c, requests.add)), 201);
  });

  api.get(route(VAULT.READ, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    // Being signed in is not enough here: a request marked as made for a page gets 403.
    if (!sessions.isHostItself(c.req)) throw failure("PERMISSION_DENIED");
    return answer<typeof VAULT.READ>(c, { values: readVault(backend, userId, pathId(c, "id")) });
  });

  api.delete(route(VAULT.DELETE, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    dropFromVault(backend, userId, pathId(c, "id"));
    return answer<typeof VAULT.DELETE>(c);
  });
};
