import type { Backend } from "../core/backend.ts";

/** Names those of the conversations that belong to this person. */
type NameSessions = (userId: string, sessionIds: string[]) => Map<string, string>;

const namers = new WeakMap<Backend, NameSessions>();

/** Sets how sessions are named here: conversations are an area above this one. */
export const nameSessionsBy = (backend: Backend, name: NameSessions) => void namers.set(backend, name);

export const nameSessions = (backend: Backend, userId: string, sessionIds: string[]): Map<string, string> =>
  namers.get(backend)?.(userId, [...new Set(sessionIds)]) ?? new Map<string, string>();
