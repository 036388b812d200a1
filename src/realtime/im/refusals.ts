import type { Subscription } from "centrifuge";
import { log } from "./log.ts";

/** The code of unsubscribing on purpose. */
const UNSUBSCRIBE_CALLED = 0;

/** Says why a channel stays silent. A lasting refusal comes as an end of the subscription, not as an error. */
export function followRefusals(subscription: Subscription): void {
  const report = (error: unknown) => log.error("subscribe error for", subscription.channel, error);
  subscription.on("error", ({ error }) => report(error));
  subscription.on("unsubscribed", ({ code, reason }) => {
    if (code !== UNSUBSCRIBE_CALLED) report({ code, reason });
  });
}
