import { z } from "zod";
import { SLIDE } from "#protocol/api/slide.ts";
import { requireOn, roleOn } from "../access/roles.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { createProject } from "./catalog/create.ts";
import { slideKind } from "./catalog/kind.ts";
import { nameOf, placeOf, projectIn, recordFor } from "./catalog/records.ts";
import { FILE_CONTEXT, findProject, SLIDE_MIGRATIONS } from "./schema.ts";

const MAX_CONTENT_BYTES = 20 * 1024 * 1024;

const requests = {
  create: z.looseObject({
    organization_id: z.string(),
    space_id: z.string().nullable().optional(),
    collection_id: z.string().nullable().optional(),
    name: z.string().max(200),
  }),
  detail: z.object({ content: z.literal("0").optional() }),
};

/** What a ticket of the hidden page stands for. */
export const DRAWING_TICKET = "slides.drawing";
export interface DrawingTicket {
  projectId: string;
  userId: string;
}

/** Presentations: what they are called and where they lie, and their pages, which people edit together. */
export const slides: BackendPart = (backend) => {
  const { api, db, collaboration, resources, sessions, storage, tickets } = backend;
  db.migrate("slides", SLIDE_MIGRATIONS);
  resources.add("kivslide", slideKind(backend));
  storage.judge(FILE_CONTEXT, (userId, id) => {
    const facts = resources.facts("kivslide", id);
    return facts !== undefined && roleOn(backend, userId, facts) !== null;
  });
  collaboration.judge("slide", ({ userId }, name) => {
    const id = projectIn(name);
    if (!id) return undefined;
    const facts = resources.facts("kivslide", id);
    if (!facts || facts.trashed_at || name !== nameOf(facts)) return "DOCUMENT_NOT_FOUND";
    const role = roleOn(backend, userId, facts);
    if (!role) return "PERMISSION_DENIED";
    return role === "viewer" ? "read" : "write";
  });

  // each counts without its last slash, too
  const withSlash = (path: string) => [path, path.replace(/\/$/, "")];

  api.on("POST", withSlash(SLIDE.CREATE), async (c) => {
    const who = sessions.actor(c.req);
    const id = await createProject(backend, who, await readBody(c, requests.create, MAX_CONTENT_BYTES));
    return answer<typeof SLIDE.CREATE>(c, recordFor(backend, who.userId, id));
  });

  api.on("GET", withSlash(route(SLIDE.DETAIL, "id")), (c) => {
    const { userId } = sessions.actor(c.req);
    const project = findProject(db, pathId(c, "id"));
    if (!project) throw failure("NOT_FOUND");
    requireOn(backend, userId, placeOf(project), "viewer");
    const isWhole = readQuery(c, requests.detail).content !== "0";
    return answer<typeof SLIDE.DETAIL>(c, recordFor(backend, userId, project.id, isWhole));
  });

  // the hidden page is nobody: its ticket says for whom it draws, who must still be allowed to read the deck
  api.get(route(SLIDE.DRAWING, "ticket"), (c) => {
    const ticket = tickets.read<DrawingTicket>(DRAWING_TICKET, pathId(c, "ticket"));
    const project = ticket && findProject(db, ticket.projectId);
    if (!project) throw failure("NOT_FOUND");
    return answer<typeof SLIDE.DRAWING>(c, recordFor(backend, ticket.userId, project.id));
  });
};
