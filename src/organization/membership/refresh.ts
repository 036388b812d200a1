import { useEffect } from "react";
import { queryClient } from "#src/services/queryClient.ts";
import { billingQueryKeys, membershipQueryKeys } from "./overview.ts";

/** The event on the window that tells that plan, credits or orders of the organisation are others now. */
export const BILLING_REFRESH = "billing:refresh";

/** How long to wait after a change: one purchase changes much at once, and tells of each. */
const SETTLES_AFTER_MS = 200;

const CHANGES = [membershipQueryKeys.all, billingQueryKeys.all, ["usage"], ["storage"]];

/** Has all that shows what the organisation holds asked for anew, once for a burst of changes. */
export function useBillingRefreshListener(): void {
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const refresh = () => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        for (const queryKey of CHANGES) void queryClient.invalidateQueries({ queryKey });
      }, SETTLES_AFTER_MS);
    };
    window.addEventListener(BILLING_REFRESH, refresh);
    return () => {
      clearTimeout(timer);
      window.removeEventListener(BILLING_REFRESH, refresh);
    };
  }, []);
}
