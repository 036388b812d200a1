/*
 * Clears one organisation's data from the spaces, chat, conversation and background event stores
 * and from the query cache. The steps run one after another, and each failure is logged with the
 * step's name before the next begins. Spaces go first because the chat step needs the ids found
 * there. The stores are imported only when their step runs, so a failed import counts as a failure
 * of that step alone.
 */
import { appShell } from "#src/services/appShell.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { log } from "./log.ts";

/** Drops what the pages hold of an organisation that the user can no longer reach. */
export async function purgeOrganizationState(organizationId: string): Promise<void> {
  const step = async (name: string, work: () => Promise<void>) => {
    // The await inside the try is what catches a rejected promise; returning work() without it
    // would let the failure end the whole purge.
    try {
      await work();
    } catch (error) {
      log.error(`purge ${name} failed`, organizationId, error);
    }
  };
  // Stays empty when the spaces step fails or finds nothing. The chat step runs all the same and
  // then has only the organisation's id to go by.
  let spaceIds: string[] = [];
  await step("spaces", async () => void (spaceIds = await purgeSpaces(organizationId)));
  await step("chat", async () => {
    const { useChatStore } = await import("#src/chat/runtime/useChatStore.ts");
    useChatStore.getState().purgeOrganizationSpaces(organizationId, spaceIds);
  });
  await step("im", () => purgeConversations(organizationId));
  await step("backgroundEvents", async () => {
    const { useBackgroundEventStore } = await import("#src/notifications/useBackgroundEventStore.ts");
    useBackgroundEventStore.getState().clearOrganization(organizationId);
  });
  await step("answers", async () => forgetAnswers(organizationId));
}

async function purgeSpaces(organizationId: string): Promise<string[]> {
  const { useSpaceStore } = await import("#src/spaces/useSpaceStore.ts");
  const lost = useSpaceStore
    .getState()
    .spaces.filter(({ organization_id }) => organization_id === organizationId);
  // Without spaces of this organisation no hook is called and the store is not written.
  if (lost.length === 0) return [];

  const lostIds = new Set(lost.map(({ id }) => id));
  const lostAgentIds = new Set(lost.map(({ agent_id }) => agent_id));
  // The hook runs while the store still holds the spaces. tellDeleted catches what it throws, so
  // the removal below is still reached.
  for (const spaceId of lostIds) tellDeleted(spaceId);
  useSpaceStore.setState(({ spaces, agentCache, selectedSpace, selectedAgent }) => {
    // The selected agent stands or falls with the selected space: if s1 is lost and selected, both
    // become null; if s2 is selected and stays, its agent stays too.
    const stillSelected = selectedSpace && !lostIds.has(selectedSpace.id) ? selectedSpace : null;
    return {
      spaces: spaces.filter(({ id }) => !lostIds.has(id)),
      agentCache: Object.fromEntries(Object.entries(agentCache).filter(([id]) => !lostAgentIds.has(id))),
      selectedSpace: stillSelected,
      selectedAgent: stillSelected && selectedAgent,
    };
  });
  return [...lostIds];
}

function tellDeleted(spaceId: string): void {
  try {
    appShell()?.onSpaceDeleted(spaceId);
  } catch (error) {
    log.error("onSpaceDeleted hook 失败（继续清理 store）", error);
  }
}

async function purgeConversations(organizationId: string): Promise<void> {
  const { useIMStore } = await import("#src/im/useIMStore.ts");
  const { conversations, removeConversation } = useIMStore.getState();
  for (const { id, organization_id } of conversations)
    if (organization_id === organizationId) removeConversation(id);
}

/** Answers of the server that were asked for by the organisation's id. */
function forgetAnswers(organizationId: string): void {
  // Matches the id only as a direct element of the key: ["members", "o1"] goes for "o1", but an id
  // nested in an object within the key is not found.
  queryClient.removeQueries({ predicate: ({ queryKey }) => queryKey.includes(organizationId) });
}
