/*
 * Keeps folders, transcripts and session entries in line with what the host reports. Events bring
 * changes at once, and a comparison with the host's full list, run at the start and every 10
 * seconds, makes up for those that were missed. State lives in the stores alone, so both ways may
 * report the same session. The function returned by followAgentTerminals must be called to end the
 * timer and the subscriptions.
 */
import type { AgentSessionCreated, TerminalSessionInfo } from "#protocol/host/pty.ts";
import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { spaceIdFromAgentSessionId } from "../sessions/sessionIds.ts";
import { useTerminalSessionsStore } from "../sessions/useTerminalSessionsStore.ts";
import { useAgentTerminalTranscriptStore } from "./useAgentTerminalTranscriptStore.ts";

const RECONCILE_MS = 10_000;
const CLOSED_RETENTION_MS = 24 * 60 * 60_000;
/** How long a session may be missing from the host's list: it may just be on its way. */
const LIVENESS_GRACE_MS = 30_000;
const MAX_TITLE_LENGTH = 60;

const sessions = () => useTerminalSessionsStore.getState();
const transcripts = () => useAgentTerminalTranscriptStore.getState();

/** Keeps in step with the host what this window knows of its terminals, above all of those of agents. */
export function followAgentTerminals(): () => void {
  // Without a host these are undefined, the list below holds undefined in their place, and
  // `reconcile` finds no answer and leaves.
  const { onAgentSessionCreated, onAgentSessionClosed, onPaneStatus } = norvane()?.pty ?? {};
  const endings = [
    onPaneStatus?.(({ sessionId, cwd }) => {
      const entry = sessions().getSessionEntry(sessionId);
      if (entry && cwd) sessions().updateSpaceSessionCwd(entry.key, sessionId, cwd);
    }),
    onAgentSessionCreated?.((created) => {
      const { spaceId, sessionId, cwd } = created;
      if (isKnownSpace(spaceId)) transcripts().upsertTranscript(spaceId, sessionId, titleOf(created), cwd);
    }),
    onAgentSessionClosed?.(({ spaceId, sessionId }) => {
      if (isKnownSpace(spaceId)) transcripts().markTranscriptClosed(spaceId, sessionId);
      // filed by the scope of its tab, which the host doesn't know
      const entry = sessions().getSessionEntry(sessionId);
      if (entry) sessions().markSpaceSessionClosed(entry.key, sessionId);
    }),
  ];
  const timer = setInterval(() => void reconcile(), RECONCILE_MS);
  void reconcile();
  return () => {
    clearInterval(timer);
    for (const end of endings) end?.();
  };
}

/**
 * The first of these that is not empty wins: the description in full, the first line of the
 * command cut to 60 characters, or a label with the last six characters of the id. Trimming comes
 * before the split, so "\n npm test\nls" gives "npm test".
 */
function titleOf({ description, command, sessionId }: AgentSessionCreated): string {
  const firstLine = command?.trim().split("\n")[0]?.trim().slice(0, MAX_TITLE_LENGTH);
  const fallback = `${i18n.t("context:label.agentTerminal", "Agent 终端")} · ${sessionId.slice(-6)}`;
  return description?.trim() || firstLine || fallback;
}

/**
 * Events of other spaces are passed over. A space counts as known by the list, by being selected,
 * or by having sessions filed under it, which covers one that the list does not hold.
 */
function isKnownSpace(spaceId: string): boolean {
  const { spaces, selectedSpace } = useSpaceStore.getState();
  return (
    spaceId !== "" &&
    (spaces.some(({ id }) => id === spaceId) ||
      selectedSpace?.id === spaceId ||
      Object.hasOwn(sessions().sessionsBySpace, spaceId))
  );
}

async function reconcile(): Promise<void> {
  // A failed call must stay apart from an empty list: read as empty, it would close every open
  // transcript past its grace.
  const answer = await norvane()
    ?.pty?.listWithStatus?.()
    .catch(() => undefined);
  // nobody knows then what lives
  if (!answer) return;
  const live = new Map(answer.sessions.map((session) => [session.id, session]));
  followFolders(live);
  removeOldAgentSessions(live);
  // Picks up agents' sessions whose creation this window did not hear of. They come without a
  // title; those already known are skipped.
  for (const { id, cwd } of live.values()) {
    const spaceId = spaceIdFromAgentSessionId(id);
    if (spaceId && isKnownSpace(spaceId) && !transcripts().transcriptsById[id])
      transcripts().upsertTranscript(spaceId, id, undefined, cwd);
  }
  // Reads the store afresh, after the additions above. An open transcript that the host does not
  // list stays open at 20 seconds of age and is closed at 40.
  for (const { id, spaceId, status, createdAt } of Object.values(transcripts().transcriptsById))
    if (status === "open" && !live.has(id) && Date.now() - createdAt > LIVENESS_GRACE_MS)
      transcripts().markTranscriptClosed(spaceId, id);
}

type Live = ReadonlyMap<string, TerminalSessionInfo>;

/**
 * Goes through what is filed here, not through the host's list, because the scope key is needed
 * for the update and the host does not send it.
 */
function followFolders(live: Live): void {
  for (const [scopeKey, entries] of Object.entries(sessions().sessionsBySpace))
    for (const { id } of entries) {
      const cwd = live.get(id)?.cwd;
      if (cwd) sessions().updateSpaceSessionCwd(scopeKey, id, cwd);
    }
}

/** Removes the sessions of agents that no tab shows. */
function removeOldAgentSessions(live: Live): void {
  const { scopes } = useSpaceContextTabsStore.getState();
  // Looks through the tabs of all scopes, as a terminal may be shown under another one than its
  // session is filed by.
  const isOpen = (id: string) =>
    Object.values(scopes).some(({ items }) => items[contextRegistry.buildTabKey("terminal", id)]);
  for (const [scopeKey, entries] of Object.entries(sessions().sessionsBySpace))
    for (const { id, source, status, closedAt, createdAt } of entries) {
      if (source !== "agent" || isOpen(id)) continue;
      // A closed session stays for a day after its end, or after its creation if the end was not
      // noted, whether or not the host lists it. One not marked closed goes once the host lacks it
      // and 30 seconds have passed.
      const isOld =
        status === "closed"
          ? Date.now() - (closedAt ?? createdAt) > CLOSED_RETENTION_MS
          : !live.has(id) && Date.now() - createdAt > LIVENESS_GRACE_MS;
      if (isOld) sessions().removeSpaceSession(scopeKey, id);
    }
}
