import { ORGANIZATION_EVENT } from "#protocol/api/organization.ts";
import { COLLAB_PATH, type CollabKind } from "#protocol/collab.ts";
import type { BackendPart } from "../core/backend.ts";
import { every } from "../core/time.ts";
import { serveDocuments } from "./documentServer.ts";
import { REVIEW_EVERY } from "./limits.ts";
import { COLLAB_MIGRATIONS } from "./storage.ts";

/** Documents that several people edit at once: texts, tables and slides, each on a path of their own. */
export const collaboration: BackendPart = (backend) => {
  backend.db.migrate("collaboration", COLLAB_MIGRATIONS);
  const servers = (Object.keys(COLLAB_PATH) as CollabKind[]).map((kind) => serveDocuments(backend, kind));
  const review = () => servers.forEach((server) => server.review());

  const endings = [
    every(REVIEW_EVERY, review),
    backend.events.subscribe((event) => {
      const isOfRights = event.type.startsWith("resource_access_");
      if (isOfRights || event.type === ORGANIZATION_EVENT.MEMBERSHIP_CHANGED) review();
    }),
    backend.sessions.onRevoked(({ sessionId }) => servers.forEach((server) => server.signOut(sessionId))),
  ];

  return async () => {
    for (const end of endings) end();
    await Promise.all(servers.map((server) => server.stop()));
  };
};
