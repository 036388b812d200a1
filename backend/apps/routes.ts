/*
 * Puts together the backend part for apps: it runs the migrations, builds one set of catalogs and
 * registers the routes, passing the catalogs to those that need them. It also serves three calls
 * itself, for the catalog, the agent templates and the bytes of a package.
 */
import { z } from "zod";
import { APP, PACKAGE_KINDS } from "#protocol/api/app.ts";
import type { BackendPart } from "../core/backend.ts";
import { answer, check, pathId, readQuery } from "../core/http.ts";
import { readTemplates } from "./agentTemplates.ts";
import { createCatalogs } from "./catalogs.ts";
import { eventLogRoutes } from "./eventLogs.ts";
import { instanceRoutes } from "./instanceRoutes.ts";
import { nimletRoutes } from "./nimletRoutes.ts";
import { organizationAppRoutes } from "./organizationApps.ts";
import { APP_MIGRATIONS } from "./schema.ts";

/**
 * stringbool reads the text "false" as false, where a plain coercion to boolean would take any
 * non-empty text as true.
 */
const requests = {
  catalog: z.object({ refresh: z.stringbool().default(false) }),
  kind: z.enum(PACKAGE_KINDS),
};

export interface AppOptions {
  /** Folders and addresses from which people can take something. */
  catalogs?: readonly string[] | undefined;
}

/** What comes to people's workplaces from elsewhere, and which of Norvane's own apps an organisation uses. */
export const apps =
  ({ catalogs: places = [] }: AppOptions): BackendPart =>
  (backend) => {
    // The tables are set up before any route that queries them is registered.
    const { api, db, sessions } = backend;
    db.migrate("apps", APP_MIGRATIONS);
    const catalogs = createCatalogs(places, backend.now);

    nimletRoutes(backend, catalogs);
    instanceRoutes(backend, catalogs);
    eventLogRoutes(backend);
    organizationAppRoutes(backend);

    api.get(APP.CATALOG, async (c) => {
      // The user isn't needed for the answer; the call is there for its check of the session.
      sessions.signedIn(c.req);
      return answer<typeof APP.CATALOG>(c, await catalogs.read(readQuery(c, requests.catalog)));
    });

    api.get(APP.AGENT_TEMPLATES, async (c) => {
      sessions.signedIn(c.req);
      return answer<typeof APP.AGENT_TEMPLATES>(c, { templates: await readTemplates(catalogs) });
    });

    api.get("/apps/packages/:kind/:id", async (c) => {
      sessions.signedIn(c.req);
      // The kind from the path has to be one of PACKAGE_KINDS before it reaches the catalogs.
      const bytes = await catalogs.load(check(requests.kind, pathId(c, "kind")), pathId(c, "id"));
      // The cast only changes the type, not the bytes. The content type is the same for every
      // kind, so the client must know the format from the kind it asked for.
      return c.body(bytes as Uint8Array<ArrayBuffer>, 200, { "Content-Type": "application/octet-stream" });
    });
  };
