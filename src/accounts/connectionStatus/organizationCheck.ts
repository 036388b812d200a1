import { isPermissionDeniedText } from "#src/realtime/collabCloseCodes.ts";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { createLogger } from "#src/services/log.ts";
import { useOrganizationStore } from "../organizationStore.ts";

interface CheckOptions {
  /** Topics wait while the organisations are being reloaded, if that takes a moment. */
  markRecoveryInFlightDuringRefresh?: boolean;
  /** Whether to check also when the list could not be reloaded because the user has no right to it. */
  recoverOnRefreshFailure?: boolean;
}

const log = createLogger("ManualReconnect");
const organizations = () => useOrganizationStore.getState();

/**
 * A connection may be refused because the user is no longer in the organisation: no reconnect helps then. True
 * when the workbench was led elsewhere, which has connected it.
 */
export async function checkOrganizationBeforeManualReconnect({
  markRecoveryInFlightDuringRefresh = false,
  recoverOnRefreshFailure = false,
}: CheckOptions = {}): Promise<boolean> {
  const targetId = organizations().selectedOrganization?.id ?? organizations().lastOpenedOrganizationId;
  if (!targetId) return false;
  const mark = createMark(markRecoveryInFlightDuringRefresh);
  const failuresBefore = organizations().loadRetryCount;
  mark.soon();
  try {
    await organizations().loadOrganizations();
  } catch (error) {
    log.warn("手动重连前刷新组织列表失败，继续按网络重连处理", error);
    mark.remove();
    return false;
  }
  mark.cancel();

  const isListed = organizations().organizations.some(({ id }) => id === targetId);
  if (isListed && !(recoverOnRefreshFailure && wasRefused(failuresBefore))) {
    mark.remove();
    return false;
  }
  mark.now();
  log.warn("手动重连发现当前组织已不可访问，转入组织恢复", targetId);
  const { recoverFromInvalidOrganizationAccess } = await import("../membership/membershipChanges.ts");
  await recoverFromInvalidOrganizationAccess(targetId);
  return true;
}

function wasRefused(failuresBefore: number): boolean {
  const { lastLoadError, loadRetryCount } = organizations();
  return loadRetryCount > failuresBefore && isPermissionDeniedText(lastLoadError);
}

/** The sign that a recovery is under way, unless somebody else has set it. */
function createMark(isWanted: boolean) {
  const { organizationAccessRecoveryInFlight, setOrganizationAccessRecoveryInFlight: set } =
    useConnectionStateStore.getState();
  const isOurs = isWanted && !organizationAccessRecoveryInFlight;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isSet = false;
  const mark = {
    /** A reload that is done at once leaves no trace. */
    soon() {
      timer = setTimeout(mark.now);
    },
    now() {
      if (!isOurs || isSet) return;
      isSet = true;
      set(true);
    },
    cancel: () => clearTimeout(timer),
    remove() {
      clearTimeout(timer);
      if (isSet) set(false);
    },
  };
  return mark;
}
