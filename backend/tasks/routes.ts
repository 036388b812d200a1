import { z } from "zod";
import { AGENT, type AgentActivity } from "#protocol/api/agent.ts";
import { readAgent } from "../agents/records.ts";
import { listAgentSessions } from "../chat/records.ts";
import type { BackendPart } from "../core/backend.ts";
import { answer, pathId, readQuery, route } from "../core/http.ts";

const query = z.object({ limit: z.coerce.number().int().min(1).max(100).default(20) });

/** What agents and people work on, whether it is a conversation or a project's task. */
export const tasks: BackendPart = (backend) => {
  const { api, sessions } = backend;

  api.get(route(AGENT.ACTIVITIES, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { id } = readAgent(backend, userId, pathId(c, "id"));
    const found = listAgentSessions(backend, userId, id, readQuery(c, query).limit);
    const activities = found.map((session): AgentActivity => ({ kind: "chat", session }));
    return answer<typeof AGENT.ACTIVITIES>(c, { activities });
  });
};
