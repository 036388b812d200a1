import { useEffect, useEffectEvent, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { GitCommit } from "#protocol/host/git.ts";
import { askAgent } from "#src/chat/runtime/elsewhere.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import type { useCodeGitStatus } from "../gitStatus.ts";
import { useGitChanges } from "../useGitChanges.ts";
import { mergeAgentFileOps, readCommitChanges, type ShownChange } from "./changedFiles.ts";

/** What a view of the page shows; without `files` it is still being read. */
export interface ShownChanges {
  files: readonly ShownChange[] | undefined;
  error?: unknown;
}

export function useUncommittedChanges(
  rootPath: string,
  { isGitRepo, changeRevision, contentRevisions }: ReturnType<typeof useCodeGitStatus>,
  enabled: boolean,
): ShownChanges {
  const { files, isLoaded, error } = useGitChanges({
    rootPath,
    enabled: enabled && isGitRepo,
    refreshToken: changeRevision,
    mode: "files",
  });
  return useMemo(
    () => ({
      files:
        isLoaded || error
          ? files.map((file) => ({ ...file, contentRevision: contentRevisions.get(file.path) }))
          : undefined,
      error,
    }),
    [files, isLoaded, error, contentRevisions],
  );
}

/** The changes of one commit, or between two; the newer one comes first. */
export function useCommitChanges(rootPath: string, [newer, older]: readonly GitCommit[]): ShownChanges {
  const hash = newer?.hash;
  const base = older?.hash ?? newer?.parents[0] ?? null;
  const mode = older ? "branch" : "commit";
  return useLoaded(hash && JSON.stringify([rootPath, hash, base, mode]), () =>
    readCommitChanges(rootPath, hash!, base, mode),
  );
}

/** The changes of an agent's turn: of the one that ends with the message, or else of its latest. */
export function useAgentChanges(
  rootPath: string,
  sessionId: string | null,
  turnEndMessageId: string | undefined,
  enabled: boolean,
): ShownChanges {
  const organizationId = useChatStore(
    (state) => (sessionId && state.getSessionById(sessionId)?.organization_id) || null,
  );
  const latestId = useChatStore(
    ({ messagesBySessionId }) =>
      (messagesBySessionId[sessionId ?? ""] ?? []).findLast(({ role }) => role === "assistant")?.id,
  );
  const messageId = turnEndMessageId ?? latestId;
  const isAtWork = useSessionBusy(turnEndMessageId ? null : sessionId) && enabled;
  const [round, setRound] = useState(0);
  useEffect(() => {
    if (!isAtWork) return undefined;
    const timer = setInterval(() => setRound((before) => before + 1), WHILE_AT_WORK_MS);
    return () => clearInterval(timer);
  }, [isAtWork]);
  const isKnown = enabled && sessionId && organizationId && messageId;
  const loaded = useLoaded(
    isKnown ? JSON.stringify([rootPath, sessionId, organizationId, messageId]) : undefined,
    async () => {
      const steps = await askAgent(sessionId!, "readTurnChanges", { messageId: messageId! });
      return mergeAgentFileOps(rootPath, steps);
    },
    // once more behind the last step, too
    `${round} ${isAtWork}`,
  );
  return isKnown ? loaded : { files: NOTHING };
}

/** How often the agent's files are read anew while it changes them. */
const WHILE_AT_WORK_MS = 2_000;
const NOTHING: readonly ShownChange[] = [];

/** Read anew with another key, and nothing old shows then; with another round, what is there stays until the new has come. */
function useLoaded(key: string | undefined, load: () => Promise<ShownChange[]>, round = ""): ShownChanges {
  const [loaded, setLoaded] = useState<ShownChanges & { key: string }>();
  const read = useEffectEvent(load);
  useEffect(() => {
    if (!key) return undefined;
    let isOver = false;
    read().then(
      (files) => !isOver && setLoaded((before) => (isSame(before, key, files) ? before : { key, files })),
      (error: unknown) => !isOver && setLoaded({ key, files: NOTHING, error }),
    );
    return () => {
      isOver = true;
    };
  }, [key, round]);
  return loaded && loaded.key === key ? loaded : PENDING;
}

const isSame = (
  before: (ShownChanges & { key: string }) | undefined,
  key: string,
  files: readonly ShownChange[],
): boolean => before?.key === key && JSON.stringify(before.files) === JSON.stringify(files);

const PENDING: ShownChanges = { files: undefined };

export function useAgentName(): string {
  const { t } = useTranslation("chat");
  return useAgentStore(({ selectedAgent }) => selectedAgent?.name) || t("message.assistant", "AI 助手");
}
