import { z } from "zod";
import { type AppSettings, WORKSPACE } from "#protocol/api/workspace.ts";
import type { Backend } from "../core/backend.ts";
import { answer, readBody, route } from "../core/http.ts";
import { admitToSpace } from "./spaces.ts";

const settings = z.object({ disabled_apps: z.array(z.string().min(1).max(100)).max(200) });

/** Which apps somebody has switched off in a workspace: nothing new is offered of these. */
export function appSettings(backend: Backend) {
  const { api, db } = backend;

  api.get(route(WORKSPACE.READ_APP_SETTINGS, "id"), (c) =>
    answer<typeof WORKSPACE.READ_APP_SETTINGS>(c, read(admitToSpace(backend, c, "viewer").spaceId)),
  );

  api.put(route(WORKSPACE.APP_SETTINGS, "id"), async (c) => {
    const { disabled_apps } = await readBody(c, settings);
    const { spaceId: id } = admitToSpace(backend, c, "editor");
    db.transaction(() => {
      db.run`DELETE FROM disabled_apps WHERE space_id = ${id}`;
      for (const app of new Set(disabled_apps))
        db.run`INSERT INTO disabled_apps (space_id, app_id) VALUES (${id}, ${app})`;
    });
    return answer<typeof WORKSPACE.APP_SETTINGS>(c, read(id));
  });

  function read(id: string): AppSettings {
    const rows = db.all<{ app_id: string }>`SELECT app_id FROM disabled_apps WHERE space_id = ${id}
      ORDER BY app_id`;
    const disabled_apps = rows.map(({ app_id }) => app_id);
    return { apps: disabled_apps.map((app) => ({ id: app, enabled: false })), disabled_apps };
  }
}
