import { CHAT, type ChatSession, type SessionQuery } from "#protocol/api/chat.ts";
import { apiService } from "#src/services/api.ts";
import { compareNames } from "#src/services/names.ts";
import type { SpaceRecord } from "#src/spaces/useSpaceStore.ts";

export const RECENT = "recent";

/** As many as the server gives at once. */
const PAGE = 500;

export async function readAllSessions(organizationId: string): Promise<readonly ChatSession[]> {
  const all: ChatSession[] = [];
  for (let isMore = true; isMore;) {
    const before = all.at(-1)?.id;
    const query: SessionQuery = {
      organization_id: organizationId,
      status: "active",
      limit: PAGE,
      ...(before && { before }),
    };
    const { sessions } = await apiService.call(CHAT.SESSIONS, { query });
    all.push(...sessions);
    isMore = sessions.length === PAGE;
  }
  return all;
}

/** The sessions that can be shared, those that were active last first. */
export const findShareableSessions = (
  sessions: readonly ChatSession[],
  organizationId: string,
): readonly ChatSession[] =>
  [...new Map(sessions.map((session) => [session.id, session])).values()]
    .filter(({ organization_id }) => organization_id === organizationId)
    .toSorted((one, other) => lastActive(other).localeCompare(lastActive(one)));

const lastActive = ({ last_message_at, created_at }: ChatSession) => last_message_at ?? created_at;

interface SessionScope {
  key: string;
  /** The workspace's name; nothing for all of them. */
  name: string | undefined;
  count: number;
}

/** Where to look for a task: among all of them, or in one workspace that has some. */
export function buildSessionShareScopes(
  sessions: readonly ChatSession[],
  spaces: readonly SpaceRecord[],
): SessionScope[] {
  const counts = Map.groupBy(sessions, ({ space_id }) => space_id);
  const scopes = spaces
    .filter(({ id }) => counts.has(id))
    .map(({ id, name }) => ({ key: id, name, count: counts.get(id)!.length }))
    .toSorted((one, other) => compareNames(one.name, other.name));
  return [{ key: RECENT, name: undefined, count: sessions.length }, ...scopes];
}
