import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { ResourceType } from "#protocol/api/resource.ts";
import { roleAt, roleInSpace, roleOn } from "../access/roles.ts";
import { writtenIn } from "../chat/messages.ts";
import { isOwnSession } from "../chat/rights.ts";
import type { Backend } from "../core/backend.ts";
import { findableBy, type SearchCard } from "../core/searchDesk.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { findItemOf } from "../resources/rows.ts";
import { placeKey } from "../resources/schema.ts";
import { findProject, projectRoleOf } from "../projects/rights.ts";
import { ownsWorkspace } from "../workspaces/rights.ts";

interface SessionRow {
  id: string;
  organization_id: string;
  user_id: string;
  /** The session's project, or the workspace in which its agent works. */
  space_id: string;
  space_name: string;
  agent_id: string | null;
  title: string;
  created_at: string;
}

interface AgentRow {
  id: string;
  organization_id: string;
  name: string;
  description: string;
  avatar: string;
  is_active: number;
  created_at: string;
}

interface WorkspaceRow {
  id: string;
  organization_id: string;
  user_id: string;
  name: string;
  working_dir: string | null;
  created_at: string;
}

/** What the areas below the search have. Those above add theirs by `backend.search.add`. */
export function addKinds(backend: Backend) {
  addConversations(backend);
  addResources(backend);
  addAgents(backend);
  addWorkspaces(backend);
  addProjects(backend);
}

function addConversations(backend: Backend) {
  const { db, search } = backend;
  const findSession = (id: string) =>
    db.get<SessionRow>`SELECT chat_sessions.*, workspaces.name AS space_name,
        coalesce(workspaces.project_id, workspace_id) AS space_id
      FROM chat_sessions JOIN workspaces ON workspaces.id = workspace_id WHERE chat_sessions.id = ${id}`;
  const placeOf = ({ organization_id, user_id }: SessionRow) => findableBy.person(organization_id, user_id);
  const cardOf = (session: SessionRow): SearchCard => ({
    title: session.title,
    session_id: session.id,
    session_title: session.title,
    space_id: session.space_id,
    space_name: session.space_name,
    created_at: session.created_at,
  });

  search.add("session", {
    type: "message",
    table: "chat_sessions",
    columns: ["title"],
    idOf: (row) => `${row}.id`,
    marks: { title: "session_title", text: "content" },
    words(id) {
      const session = findSession(id);
      return (
        session && {
          title: session.title,
          text: "",
          place: placeOf(session),
          at: session.created_at,
          facts: factsOf(session),
        }
      );
    },
    card(userId, id) {
      const session = isOwnSession(backend, userId, id) && findSession(id);
      return session ? { id, ...cardOf(session) } : undefined;
    },
  });

  search.add("message", {
    type: "message",
    table: "chat_messages",
    columns: ["message", "rewind_id"],
    idOf: (row) => `${row}.session_id || '/' || ${row}.id`,
    marks: { title: "session_title", text: "content" },
    words(id) {
      const { session, message } = findMessage(id);
      if (!session || !message) return undefined;
      const { role, agent_id, created_at } = message;
      const creator_type = role === "user" ? "user" : "agent";
      const facts = { ...factsOf(session), ...(agent_id && { agent_id }), role, creator_type } as const;
      // its conversation is found by its title
      return { title: "", text: writtenIn(message), place: placeOf(session), at: created_at, facts };
    },
    card(userId, id) {
      const { session, message } = findMessage(id);
      if (!session || !message || !isOwnSession(backend, userId, session.id)) return undefined;
      const { role, created_at, agent_name, agent_avatar, sender_display_name } = message;
      const writer =
        role === "user"
          ? ({ creator_type: "user", creator_id: message.sender_user_id ?? session.user_id } as const)
          : ({ creator_type: "agent", creator_id: message.agent_id ?? session.agent_id } as const);
      const creator_name =
        role === "user" ? sender_display_name : (agent_name ?? nameOfAgent(writer.creator_id));
      return {
        ...cardOf(session),
        ...writer,
        id: message.id,
        creator_name: creator_name ?? null,
        creator_avatar: agent_avatar ?? null,
        role,
        created_at,
      };
    },
  });

  /** Nothing once it was taken back. The ids of messages count within their conversation only. */
  function findMessage(id: string) {
    const end = id.indexOf("/");
    const [sessionId, messageId] = [id.slice(0, end), id.slice(end + 1)];
    const row = db.get<{ message: string }>`SELECT message FROM chat_messages
      WHERE session_id = ${sessionId} AND id = ${messageId} AND rewind_id IS NULL`;
    return { session: findSession(sessionId), message: row && (JSON.parse(row.message) as StoredMessage) };
  }

  function nameOfAgent(id: string | null) {
    return db.get<{ name: string }>`SELECT name FROM agents WHERE id = ${id}`?.name;
  }
}

const factsOf = ({ space_id, agent_id }: SessionRow) => ({
  space_id,
  ...(agent_id && { agent_id }),
});

function addResources(backend: Backend) {
  const { db, resources, search } = backend;
  const find = (id: string) => {
    const [type = "", resourceId = ""] = id.split("/");
    return resources.facts(type as ResourceType, resourceId);
  };

  search.add("resource", {
    type: "resource",
    table: "context_items",
    columns: ["title", "preview", "place", "state", "updated_at"],
    idOf: (row) => `${row}.item_type || '/' || ${row}.resource_id`,
    marks: { title: "title", text: "preview" },
    words(id) {
      const facts = find(id);
      if (!facts || facts.trashed_at) return undefined;
      const { text = facts.preview, blocks } = resources.kindOf(facts.type)?.words?.(facts.id) ?? {};
      const { title, type: item_type, space_id, updated_at: at } = facts;
      return {
        title,
        text,
        blocks,
        place: placeKey(facts),
        at,
        facts: { item_type, ...(space_id && { space_id }) },
      };
    },
    card(userId, id) {
      const facts = find(id);
      const role = facts && !facts.trashed_at ? roleOn(backend, userId, facts) : null;
      if (!facts || !role) return undefined;
      const item = findItemOf(db, facts.type, facts.id);
      const [owner] = profilesIn(db, facts.organization_id, [facts.owner_id]);
      // others' workspaces stay their own matter
      const isTheirs = facts.space_id !== null && roleInSpace(backend, userId, facts.space_id) !== null;
      const space_id = isTheirs ? facts.space_id : null;
      const space = db.get<{ name: string }>`SELECT name FROM spaces WHERE id = ${space_id}`;
      return {
        id: facts.id,
        resource_id: facts.id,
        title: facts.title,
        creator_type: "user",
        creator_id: facts.owner_id,
        creator_name: owner?.nickname ?? null,
        creator_avatar: owner?.avatar ?? null,
        space_id,
        space_name: space?.name ?? null,
        created_at: facts.updated_at,
        metadata: {
          ...facts.metadata,
          ...(facts.icon && { icon: facts.icon }),
          item_type: facts.type,
          context_item_id: item?.id,
          collection_id: (roleAt(backend, userId, facts) && item?.collection_id) ?? null,
          is_pinned: Boolean(item?.is_pinned),
          current_user_role: role,
        },
      };
    },
  });
}

function addAgents({ db, search, sessions }: Backend) {
  const find = (id: string) => {
    const agent = db.get<AgentRow>`SELECT * FROM agents WHERE id = ${id}`;
    return agent?.is_active ? agent : undefined;
  };

  search.add("agent", {
    type: "agent",
    table: "agents",
    columns: ["name", "description", "is_active"],
    idOf: (row) => `${row}.id`,
    marks: { title: "name", text: "description" },
    words(id) {
      const agent = find(id);
      if (!agent) return undefined;
      const { name: title, description: text, created_at: at, organization_id } = agent;
      return { title, text, place: findableBy.organization(organization_id), at, facts: { agent_id: id } };
    },
    card(userId, id) {
      const agent = find(id);
      if (!agent || !sessions.roleIn(agent.organization_id, userId)) return undefined;
      const spaces = db.all<{ id: string }>`SELECT workspace_id AS id FROM chat_sessions
        WHERE agent_id = ${id} AND user_id = ${userId}
        GROUP BY workspace_id ORDER BY max(coalesce(last_message_at, created_at)) DESC`;
      return {
        id,
        title: agent.name,
        creator_avatar: agent.avatar || null,
        created_at: agent.created_at,
        metadata: { space_ids: spaces.map((space) => space.id) },
      };
    },
  });
}

function addWorkspaces(backend: Backend) {
  const { db, search } = backend;
  const find = (id: string) => db.get<WorkspaceRow>`SELECT * FROM workspaces WHERE id = ${id}`;

  search.add("workspace", {
    type: "space",
    table: "workspaces",
    columns: ["name", "working_dir"],
    idOf: (row) => `${row}.id`,
    marks: { title: "name", text: "description" },
    words(id) {
      const workspace = find(id);
      if (!workspace) return undefined;
      const { organization_id, user_id, name: title, working_dir, created_at: at } = workspace;
      const place = findableBy.person(organization_id, user_id);
      return { title, text: working_dir ?? "", place, at, facts: { space_id: id } };
    },
    card(userId, id) {
      const workspace = ownsWorkspace(backend, userId, id) && find(id);
      if (!workspace) return undefined;
      const { name: title, created_at } = workspace;
      return {
        id,
        title,
        space_id: id,
        space_name: title,
        created_at,
        metadata: { space_type: "workspace" },
      };
    },
  });
}

function addProjects(backend: Backend) {
  backend.search.add("project", {
    type: "space",
    table: "projects",
    columns: ["name", "description", "trashed_at"],
    idOf: (row) => `${row}.id`,
    marks: { title: "name", text: "description" },
    words(id) {
      const project = findProject(backend, id);
      if (!project || project.trashed_at) return undefined;
      const { name: title, description: text, created_at: at } = project;
      return { title, text, place: findableBy.space(id), at, facts: { space_id: id } };
    },
    card(userId, id) {
      const project = projectRoleOf(backend, userId, id) && findProject(backend, id);
      if (!project || project.trashed_at) return undefined;
      const { name: title, created_at } = project;
      const metadata = { space_type: "team_space" };
      return { id, title, space_id: id, space_name: title, created_at, metadata };
    },
  });
}
