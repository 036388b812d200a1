import { z } from "zod";
import {
  SUBAGENT_TYPES,
  type SubagentRoleTemplate,
  type SubagentTemplateRequest,
  WORKSPACE,
} from "#protocol/api/workspace.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, route } from "../core/http.ts";
import { isoTime } from "../core/time.ts";
import { workspaceFailure } from "./failures.ts";

const tools = z.array(z.string().trim().min(1).max(100)).max(100);
const template = {
  name: z.string().trim().min(1).max(100),
  icon: z.string().max(16),
  description: z.string().trim().max(500),
  subagent_type: z.enum(SUBAGENT_TYPES),
  is_enabled: z.boolean(),
  mode: z.enum(["wait", "background"]),
  model_id: z.string().min(1).nullable(),
  thinking_level: z.string().min(1).max(20).nullable(),
  app_id: z.string().min(1).max(100).nullable(),
  system_prompt: z.string().max(20_000),
  allowed_tools: tools,
  denied_tools: tools,
};
const change = z.object(template).partial();
const creation = change.required({ name: true, subagent_type: true });

const DEFAULTS = {
  icon: "",
  description: "",
  is_enabled: true,
  mode: "wait",
  model_id: null,
  thinking_level: null,
  app_id: null,
  system_prompt: "",
  allowed_tools: [],
  denied_tools: [],
} as const;

/** Whom the agents of a workspace can hand work to, as its owner has described them. */
export function serveSubagents(
  backend: Backend,
  ownWorkspace: (userId: string, id: string) => { id: string },
) {
  const { api, db, sessions, now } = backend;
  const workspaceOf = (c: Parameters<typeof pathId>[0]) =>
    ownWorkspace(sessions.signedIn(c.req).userId, pathId(c, "id")).id;

  api.get(route(WORKSPACE.SUBAGENTS, "id"), (c) =>
    answer<typeof WORKSPACE.SUBAGENTS>(c, { subagents: list(workspaceOf(c)) }),
  );

  api.post(route(WORKSPACE.ADD_SUBAGENT, "id"), async (c) => {
    const workspaceId = workspaceOf(c);
    const request = await readBody(c, creation);
    requireFreeName(workspaceId, request.name);
    const id = newId();
    db.run`INSERT INTO subagents (id, workspace_id, template, created_at)
      VALUES (${id}, ${workspaceId}, ${JSON.stringify({ ...DEFAULTS, ...request })}, ${isoTime(now())})`;
    return answer<typeof WORKSPACE.ADD_SUBAGENT>(c, find(workspaceId, id), 201);
  });

  api.patch(route(WORKSPACE.UPDATE_SUBAGENT, "id", "subagentId"), async (c) => {
    const workspaceId = workspaceOf(c);
    const { id, version, ...known } = find(workspaceId, pathId(c, "subagentId"));
    const next: SubagentTemplateRequest = { ...known, ...(await readBody(c, change)) };
    requireFreeName(workspaceId, next.name, id);
    db.run`UPDATE subagents SET template = ${JSON.stringify(next)}, version = ${version + 1} WHERE id = ${id}`;
    return answer<typeof WORKSPACE.UPDATE_SUBAGENT>(c, find(workspaceId, id));
  });

  api.delete(route(WORKSPACE.DELETE_SUBAGENT, "id", "subagentId"), (c) => {
    db.run`DELETE FROM subagents WHERE id = ${pathId(c, "subagentId")} AND workspace_id = ${workspaceOf(c)}`;
    return answer<typeof WORKSPACE.DELETE_SUBAGENT>(c);
  });

  function list(workspaceId: string): SubagentRoleTemplate[] {
    return db.all<{ id: string; version: number; template: string }>`SELECT * FROM subagents
      WHERE workspace_id = ${workspaceId} ORDER BY created_at, id`.map(({ id, version, template }) => ({
      id,
      version,
      ...JSON.parse(template),
    }));
  }

  function find(workspaceId: string, id: string): SubagentRoleTemplate {
    const found = list(workspaceId).find((each) => each.id === id);
    if (!found) throw failure("NOT_FOUND");
    return found;
  }

  /** Agents call them by their names. */
  function requireFreeName(workspaceId: string, name: string, ownId?: string) {
    const key = name.toLowerCase();
    if (list(workspaceId).some((each) => each.id !== ownId && each.name.toLowerCase() === key))
      throw workspaceFailure("SUBAGENT_NAME_TAKEN");
  }
}
