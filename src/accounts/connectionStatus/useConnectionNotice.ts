/*
 * Gathers the connection stores, the grace periods and the user's actions into the inputs of the
 * notice selection, then holds its answer back until trouble has lasted. A window whose gateway
 * was never ready shows "connecting" in the meantime, later ones show "connected". The actions
 * keep their own state here, which sets the label and the disabled state of the notice's button.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { summarizeCollabServices, useCollabServicesStore } from "#src/realtime/collabServices.ts";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { useGatewayStatusStore } from "#src/realtime/gatewayStatus.ts";
import { useIMStatusStore } from "#src/realtime/imStatus.ts";
import { type ConnectionNotice, selectConnectionNotice } from "./connectionNotice.ts";
import { reconnectByHand, renewSignIn, signInAgain } from "./actions.ts";
import { IM_GRACE_MS, SETTLE_MS, START_GRACE_MS, VAIN_RENEWALS_LIMIT } from "./constants.ts";
import { useLasting } from "./useLasting.ts";

const CONNECTED: ConnectionNotice = { kind: "connected" };
const CONNECTING: ConnectionNotice = { kind: "connecting" };

/** What there is to say about the window's connections now. */
export function useConnectionNotice(): ConnectionNotice {
  const { t } = useTranslation("common");
  const connection = useConnectionStateStore();
  const isGatewayReady = useGatewayStatusStore((state) => state.status === "ready");
  const { status: imStatus, isSignInExpired } = useIMStatusStore();
  const collabServices = useCollabServicesStore();
  const actions = useActions();

  const { phase, networkOnline: isOnline } = connection;
  const wasReady = useHasBeen(isGatewayReady);
  // Runs only until the gateway is ready for the first time. After that wasReady alone keeps the
  // network alerts armed, so a later outage gets no start grace.
  const hasHadTime = useLasting(!wasReady, START_GRACE_MS);
  const notice = selectConnectionNotice(
    {
      ...actions,
      phase,
      isOnline,
      isGatewayReady,
      imStatus,
      isSwitchingOrganization: connection.organizationAccessRecoveryInFlight,
      isOrganizationBlocked: connection.organizationAccessBlocked,
      blockedOrganizationName: connection.organizationAccessBlockedName,
      // without a network nobody can say so
      isSignInExpired: phase === "auth-failed" || (isSignInExpired && isOnline),
      networkAlertsArmed: wasReady || hasHadTime,
      imAlertsArmed: useHasBeen(imStatus === "connected"),
      imAlertsSuppressed: !useLasting(isOnline && isGatewayReady && imStatus !== "connected", IM_GRACE_MS),
      collab: summarizeCollabServices(collabServices, t),
    },
    t,
  );
  // The condition asks whether there is any notice, not which: after one second of trouble, a
  // change from one notice to another shows at once.
  const isWorthAWord = useLasting(notice !== null && notice.kind !== "connected", SETTLE_MS);
  if (isWorthAWord && notice) return notice;
  return wasReady ? CONNECTED : CONNECTING;
}

function useActions() {
  const [isActionRunning, setIsActionRunning] = useState(false);
  const [failedRenewals, setFailedRenewals] = useState(0);
  const run = (action: () => Promise<void>) => () => {
    // The flag falls again when the action settles, also when it fails, or the button would stay
    // disabled.
    setIsActionRunning(true);
    void action().finally(() => setIsActionRunning(false));
  };
  return {
    isActionRunning,
    failedRenewals,
    reconnect: run(reconnectByHand),
    renewSignIn: run(async () => {
      // The count is the one from the render that made this callback. With a limit of 2, the first
      // two clicks try to renew and, if both fail, the third signs out.
      if (failedRenewals >= VAIN_RENEWALS_LIMIT) return signInAgain();
      const isRenewed = await renewSignIn();
      setFailedRenewals(isRenewed ? 0 : failedRenewals + 1);
    }),
  };
}

/** Whether something has ever been so; true from the first time on. */
function useHasBeen(condition: boolean): boolean {
  const [hasBeen, setHasBeen] = useState(condition);
  // Setting state while rendering makes React render again at once; the check of hasBeen keeps
  // this from looping.
  if (condition && !hasBeen) setHasBeen(true);
  return hasBeen || condition;
}
