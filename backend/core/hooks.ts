import type { RunState } from "#protocol/api/chat.ts";
import type { ResourceType } from "#protocol/api/resource.ts";

/**
 * What an area does when something happens in one below it, which doesn't know it. The listeners run at once, in
 * the same transaction; one that fails undoes it.
 */
export interface Hooks {
  /** An account stands: it gets an organisation of its own, by this name. */
  accountCreated: { userId: string; organizationName: string };
  /** Somebody has changed how they show. */
  profileChanged: { userId: string };
  /** An organisation stands, also a personal one. */
  organizationCreated: { organizationId: string };
  /** An organisation was founded, maybe with a place to work on one of the founder's devices. */
  organizationFounded: {
    organizationId: string;
    ownerId: string;
    workspace: { name: string; fingerprint?: string | undefined; workingDir?: string | undefined };
  };
  /** Somebody is about to be taken in, as the last of so many. A listener may refuse. */
  memberJoins: { organizationId: string; count: number };
  /** An organisation is about to be deleted. A listener may refuse. */
  organizationEnds: { organizationId: string };
  /** An organisation has bound its agents: those of its members ask before each step from now on. */
  agentsBound: { organizationId: string };
  memberRoleChanged: { organizationId: string; userId: string };
  /** Somebody left an organisation, or was put out. */
  memberGone: { organizationId: string; userId: string };
  /** A workspace has moved; its agents worked on this device until now. */
  workspaceMoved: { workspaceId: string; userId: string; deviceId: string };
  /** A workspace or project is deleted; what lies in it stays. It still stands while this runs. */
  spaceGone: { spaceId: string };
  /** Somebody has joined a project or left it, or has another role there. */
  projectRoleChanged: { projectId: string; userId: string };
  /** Somebody was given a resource by name, maybe not for the first time. */
  resourceShared: { type: ResourceType; id: string; userId: string };
  projectRenamed: { projectId: string };
  /** A project was archived, trashed or brought back: what its members may do there is something else now. */
  projectMoved: { projectId: string };
  /** An agent of an organisation does nothing by itself from now on; it can come back. */
  agentResting: { agentId: string };
  /** An agent is deleted for good. It still stands while this runs. */
  agentGone: { agentId: string };
  /** A message was unsent, and with it what its card offered. */
  messageRecalled: { conversationId: string; messageId: number };
  /** An agent's run has come to another state, also to its end. */
  runChanged: { sessionId: string; run: RunState };
  /** A device listens for orders from now on: what waited for it can be sent. */
  deviceOnLine: { userId: string; deviceId: string };
  /** Whichever device was last heard before this time has really gone silent. Told again and again. */
  devicesSilent: { lastHeardBefore: string };
}

type Listener = (about: never) => void;

export function createHooks() {
  const listeners = new Map<keyof Hooks, Listener[]>();
  return {
    on<Name extends keyof Hooks>(name: Name, listener: (about: Hooks[Name]) => void) {
      listeners.set(name, [...(listeners.get(name) ?? []), listener]);
    },
    run<Name extends keyof Hooks>(name: Name, about: Hooks[Name]) {
      for (const listener of listeners.get(name) ?? []) listener(about as never);
    },
  };
}

export type BackendHooks = ReturnType<typeof createHooks>;
