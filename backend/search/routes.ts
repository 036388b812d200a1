import { z } from "zod";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { FTS, SEARCH_RESULT_TYPES } from "#protocol/api/search.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readQuery, route } from "../core/http.ts";
import { resourceTypeOf } from "../core/resourceTypes.ts";
import type { SearchKind } from "../core/searchDesk.ts";
import { roleInSpace } from "../access/roles.ts";
import { requireRole } from "../organizations/rights.ts";
import { followChanges, SEARCH_MIGRATIONS } from "./follow.ts";
import { addKinds } from "./kinds.ts";
import { search } from "./search.ts";
import { suggest } from "./suggest.ts";

const MOST_AT_ONCE = 100;

const q = z.string().trim().min(1).max(100_000);
/** The types to search for; none means all of them. */
const types = z
  .string()
  .default("")
  .transform((names) => (names ? names.split(",").map((name) => name.trim()) : [...SEARCH_RESULT_TYPES]));
const itemType = z
  .string()
  .optional()
  .transform((name) => name && (resourceTypeOf(name) ?? name));
const time = (missing: number) =>
  z
    .union([z.iso.datetime({ offset: true }), z.iso.date()])
    .optional()
    .transform((text) => (text ? Date.parse(text) : missing));

const requests = {
  unified: z.object({
    q,
    organization_id: z.string().min(1),
    types,
    item_type: itemType,
    space_id: z.string().optional(),
    agent_id: z.string().optional(),
    creator_type: z.enum(["user", "agent"]).optional(),
    role: z.string().optional(),
    created_after: time(0),
    created_before: time(Number.MAX_SAFE_INTEGER),
    limit: z.coerce.number().int().min(0).max(MOST_AT_ONCE).default(30),
    offset: z.coerce.number().int().min(0).max(10_000).default(0),
  }),
  place: z.object({
    q,
    type: types,
    item_type: itemType,
    page: z.coerce.number().int().min(1).max(1_000).default(1),
    page_size: z.coerce.number().int().min(1).max(MOST_AT_ONCE).default(30),
  }),
};

/** One search for everything: what people and agents said, made and named. */
export const searching: BackendPart = (backend) => {
  const { api, db, sessions } = backend;
  db.migrate("search", SEARCH_MIGRATIONS);
  backend.reader("search").serve(import.meta.resolve("./index.ts"));
  addKinds(backend);
  const kinds = [...backend.search.kinds()];
  const following = followChanges(
    backend,
    new Map(kinds.filter((entry): entry is [string, SearchKind] => "table" in entry[1])),
  );
  backend.search.changed = following.changed;
  backend.search.settled = following.settled;

  api.get(FTS.SEARCH, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, q, types, limit, offset, ...rest } = readQuery(c, requests.unified);
    requireRole(backend, organization_id, userId);
    const { created_after: after, created_before: before, ...narrowed } = rest;
    const facts = Object.fromEntries(Object.entries(narrowed).filter(([, value]) => value));
    const request = { q, organizationId: organization_id, types, facts, after, before, limit, offset };
    const found = await search(backend, userId, request);
    if (found.total > 0 || found.degraded || offset > 0) return answer<typeof FTS.SEARCH>(c, found);
    const suggestions = await suggest(backend, userId, request);
    return answer<typeof FTS.SEARCH>(c, { ...found, suggestions });
  });

  api.get(route(ORGANIZATION.SEARCH, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const organizationId = pathId(c, "id");
    requireRole(backend, organizationId, userId);
    const request = { ...pageOf(readQuery(c, requests.place)), organizationId };
    return answer<typeof ORGANIZATION.SEARCH>(c, await search(backend, userId, request));
  });

  api.get(route(WORKSPACE.SEARCH, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const space_id = pathId(c, "id");
    const space = db.get<{ organization_id: string }>`SELECT organization_id FROM spaces
      WHERE id = ${space_id}`;
    if (!space || !roleInSpace(backend, userId, space_id)) throw failure("NOT_FOUND");
    const page = pageOf(readQuery(c, requests.place));
    const facts = { ...page.facts, space_id };
    const request = { ...page, organizationId: space.organization_id, facts };
    return answer<typeof WORKSPACE.SEARCH>(c, await search(backend, userId, request));
  });

  return following.close;
};

const pageOf = ({ q, type, item_type, page, page_size: limit }: z.infer<typeof requests.place>) => ({
  q,
  types: type,
  facts: { ...(item_type && { item_type }) },
  limit,
  offset: (page - 1) * limit,
  after: 0,
  before: Number.MAX_SAFE_INTEGER,
});
