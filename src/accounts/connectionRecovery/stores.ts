import { useOrganizationStore } from "../organizationStore.ts";
import { delay } from "#src/services/flow.ts";
import { useGatewayStatusStore } from "#src/realtime/gatewayStatus.ts";
import { storeRecoveryRetryDelays } from "./constants.ts";
import { log } from "./log.ts";

interface StoreRecovery {
  name: string;
  /** Fails when the store could not be reloaded. */
  fn(organizationId: string): Promise<void>;
}

/** What is loaded anew after an interruption, because something may have changed without a word. */
export const storeRecoveryList: readonly StoreRecovery[] = [
  {
    name: "organizations",
    async fn() {
      await useOrganizationStore.getState().loadOrganizations();
      failWith(useOrganizationStore.getState().lastLoadError);
    },
  },
  {
    name: "spaces",
    async fn(organizationId) {
      const { useSpaceStore } = await import("#src/spaces/useSpaceStore.ts");
      await useSpaceStore.getState().loadSpaces(organizationId);
      failWith(useSpaceStore.getState().loadErrorByOrganizationId[organizationId]);
    },
  },
  {
    name: "conversations",
    async fn(organizationId) {
      const { useIMStore } = await import("#src/im/useIMStore.ts");
      await useIMStore.getState().loadConversations(organizationId);
      failWith(useIMStore.getState().loadError);
    },
  },
];

/** True when every store was reloaded, if need be after some more tries. */
export async function recoverStoresAfterGatewayReconnect(
  organizationId: string,
  list: readonly StoreRecovery[] = storeRecoveryList,
): Promise<boolean> {
  let failed = await recover(list, organizationId, (name, error) => log.warn(`${name} failed:`, error));
  if (failed.length === 0) {
    log.info("all stores recovered successfully");
    return true;
  }
  log.warn(`${failed.length}/${list.length} stores failed:`, namesOf(failed));

  for (const [index, wait] of storeRecoveryRetryDelays.entries()) {
    await delay(wait);
    if (useGatewayStatusStore.getState().status !== "ready") {
      log.warn("Agent Gateway disconnected during retry, aborting");
      return false;
    }
    failed = await recover(failed, organizationId);
    if (failed.length > 0) continue;
    log.info("all stores recovered after retry", index + 1);
    return true;
  }
  log.error("some stores failed to recover after all retries:", namesOf(failed));
  return false;
}

/** Answers those that failed. */
async function recover(
  list: readonly StoreRecovery[],
  organizationId: string,
  onFailure?: (name: string, error: unknown) => void,
): Promise<StoreRecovery[]> {
  const failed = await Promise.all(
    list.map(async (store) => {
      try {
        await store.fn(organizationId);
      } catch (error) {
        onFailure?.(store.name, error);
        return store;
      }
    }),
  );
  return failed.filter((store) => store !== undefined);
}

function failWith(error: string | null | undefined): void {
  if (error) throw new Error(error);
}

const namesOf = (list: readonly StoreRecovery[]) => list.map(({ name }) => name);
