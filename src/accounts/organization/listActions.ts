/*
 * Loads the account's organisations into the store and tries again by itself when that fails.
 * `loadOrganizations` passes `load` to the shared `loads`; success replaces the list and sets the
 * failure count to zero, while a failure stores the message and hands the raised count to
 * `retryLater`. The timer set there calls the store's own action, which closes the circle. `loads`
 * and `retry` belong to the module, and `forgetListLoads` drops both.
 */
import { singleFlight } from "#src/services/flow.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { OrganizationApiService } from "../organizationApi.ts";
import { log, messageOf } from "./account.ts";
import { FIRST_LIST_RETRY_MS, LAST_LIST_RETRY_MS, MAX_LIST_RETRIES } from "./constants.ts";
import { normalizeOrganizationList } from "./normalize.ts";
import type { ListActions, OrganizationStore } from "./state.ts";

const loads = singleFlight<void>();
let retry: ReturnType<typeof setTimeout> | undefined;

export function listActions(store: OrganizationStore): ListActions {
  return {
    loadOrganizations: () => loads.run("", () => load(store)),
  };
}

export function forgetListLoads(): void {
  loads.forget();
  clearTimeout(retry);
}

async function load(store: OrganizationStore): Promise<void> {
  const isSameAccount = watchAccount();
  store.change({ isLoadingList: true, error: null });
  try {
    const { organizations, total } = await OrganizationApiService.getOrganizations();
    if (!isSameAccount()) return;
    clearTimeout(retry);
    store.change({
      organizations: normalizeOrganizationList(organizations),
      isLoadingList: false,
      error: null,
      loadRetryCount: 0,
      lastLoadError: null,
    });
    log.info("Organization list loaded:", total);
  } catch (error) {
    if (!isSameAccount()) return;
    const message = messageOf(error, "Failed to load organization list");
    log.error("Failed to load organization list:", message);
    // `load` sets this count back only on success, so once the retries are used up, a further
    // failing load starts no new round.
    const failures = store.get().loadRetryCount + 1;
    store.change({
      error: message,
      lastLoadError: message,
      isLoadingList: false,
      loadRetryCount: failures,
    });
    retryLater(store, failures);
  }
}

function retryLater(store: OrganizationStore, failures: number): void {
  clearTimeout(retry);
  if (failures > MAX_LIST_RETRIES) return;
  // The wait doubles up to the ceiling: failure 1 waits FIRST_LIST_RETRY_MS, failure 2 twice that,
  // failure 3 four times, each unless capped.
  const delay = Math.min(FIRST_LIST_RETRY_MS * 2 ** (failures - 1), LAST_LIST_RETRY_MS);
  log.info("Will retry loadOrganizations in %dms (attempt %d/%d)", delay, failures, MAX_LIST_RETRIES);
  retry = setTimeout(() => void store.get().loadOrganizations(), delay);
}
