import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { delay } from "#src/services/flow.ts";
import { selectIsSignedIn, setPreLogoutHook, useAuthStore } from "../authStore.ts";
import { reportThisDeviceOffline, startDeviceHeartbeat, stopDeviceHeartbeat } from "../deviceHeartbeat.ts";
import { REGISTRATION_RETRY } from "./constants.ts";
import { useDeviceStore } from "../deviceStore.ts";

/** Makes this installation a device of whoever is signed in, for as long as they are. Called once a window. */
export function followDeviceOwner(): void {
  let end: Unsubscribe | undefined;
  const follow = () => {
    const isSignedIn = selectIsSignedIn(useAuthStore.getState());
    if (isSignedIn === Boolean(end)) return;
    end?.();
    end = isSignedIn ? startDeviceLife() : undefined;
  };
  useAuthStore.subscribe(follow);
  setPreLogoutHook(takeLeave);
  follow();
}

function startDeviceLife(): Unsubscribe {
  useDeviceStore.getState().initGlobalWsListener();
  let endFollowing: Unsubscribe | undefined;
  let isOver = false;
  void register(() => isOver).then(() => {
    if (isOver) return;
    startDeviceHeartbeat();
    endFollowing = followOrganization();
  });
  return () => {
    isOver = true;
    endFollowing?.();
    stopDeviceHeartbeat();
  };
}

async function register(isOver: () => boolean): Promise<void> {
  let wait = REGISTRATION_RETRY.firstMs;
  while (!isOver() && !(await useDeviceStore.getState().registerDevice())) {
    await delay(wait);
    wait = Math.min(wait * 2, REGISTRATION_RETRY.limitMs);
  }
}

/** The list holds the devices that work in the present organisation. */
function followOrganization(): Unsubscribe {
  let shown: string | null = null;
  const follow = () => {
    const organizationId = accounts().organizationId();
    if (!organizationId || organizationId === shown) return;
    shown = organizationId;
    void useDeviceStore.getState().loadDevices(organizationId);
  };
  follow();
  return onOrganizationChange(follow);
}

/** Ahead of the sign-out on the server, which the other devices would only notice later. */
function takeLeave(accessToken: string | null): void {
  stopDeviceHeartbeat();
  reportThisDeviceOffline(accessToken);
}
