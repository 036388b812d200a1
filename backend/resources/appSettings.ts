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
    answer<typeof WORKSPACE.READ_APP_SETTINGS>(c, read(admitToSpace(backend, c, "viewer"))),
  );

  api.put(route(WORKSPACE.APP_SETTINGS, "id"), async (c) => {
    const { disabled_apps } = await readBody(c, settings);
    const space = admitToSpace(backend, c, "editor");
    const { spaceId: id, organizationId } = space;
    const off = appsOff(backend, organizationId);
    db.transaction(() => {
      db.run`DELETE FROM disabled_apps WHERE space_id = ${id}`;
      // what the organisation has switched off comes back with it
      for (const app of new Set(disabled_apps.filter((each) => !off.includes(each))))
        db.run`INSERT INTO disabled_apps (space_id, app_id) VALUES (${id}, ${app})`;
    });
    return answer<typeof WORKSPACE.APP_SETTINGS>(c, read(space));
  });

  function read({ spaceId, organizationId }: { spaceId: string; organizationId: string }): AppSettings {
    const rows = db.all<{ app_id: string }>`SELECT app_id FROM disabled_apps WHERE space_id = ${spaceId}
      UNION SELECT app_id FROM apps_off WHERE organization_id = ${organizationId} ORDER BY app_id`;
    const disabled_apps = rows.map(({ app_id }) => app_id);
    return { apps: disabled_apps.map((app) => ({ id: app, enabled: false })), disabled_apps };
  }
}

/** The apps that the whole organisation does without. */
export const appsOff = ({ db }: Pick<Backend, "db">, organizationId: string): string[] =>
  db.all<{ app_id: string }>`SELECT app_id FROM apps_off WHERE organization_id = ${organizationId}`.map(
    ({ app_id }) => app_id,
  );

/** Answers for how many workspaces that changes something. */
export function switchApp(
  { db }: Pick<Backend, "db">,
  organizationId: string,
  appId: string,
  isOn: boolean,
): number {
  const changed = isOn
    ? db.run`DELETE FROM apps_off WHERE organization_id = ${organizationId} AND app_id = ${appId}`
    : db.run`INSERT OR IGNORE INTO apps_off (organization_id, app_id) VALUES (${organizationId}, ${appId})`;
  if (changed === 0) return 0;
  return db.get<{ count: number }>`SELECT count(*) AS count FROM workspaces
    WHERE organization_id = ${organizationId}
    AND id NOT IN (SELECT space_id FROM disabled_apps WHERE app_id = ${appId})`!.count;
}
