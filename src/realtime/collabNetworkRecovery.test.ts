/*
 * Sends stuck-connection events to the window and watches when the host is asked to recover its
 * network. The listener and the time of the last request live in the module, so they are cleared
 * after each test.
 */
import { afterEach, expect, it, vi } from "vitest";
import { __internal, initCollabNetworkRecovery } from "./collabNetworkRecovery.ts";

afterEach(() => {
  __internal.dispose();
  __internal.resetThrottle();
  delete window.Norvane;
});

/**
 * Without a count the event has no detail, which the listener must take as zero.
 */
const stuck = (watchdogTriggerCount?: number) =>
  window.dispatchEvent(
    new CustomEvent("norvane:collab-stuck-connecting", {
      detail: watchdogTriggerCount && { documentName: "notes", watchdogTriggerCount },
    }),
  );

it("asks the host to mend its network from the third time on, and then leaves it in peace", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const recoverStack = vi.fn(async () => ({ success: true }));
  window.Norvane = { network: { recoverStack } };
  initCollabNetworkRecovery();
  // Returns early, as a listener is already in place.
  initCollabNetworkRecovery();

  for (const count of [undefined, 1, 2]) stuck(count);
  expect(recoverStack).not.toHaveBeenCalled();
  // Three reaches the threshold and asks at once; four follows within the ten minutes and is held
  // back.
  for (const count of [3, 4]) stuck(count);
  expect(recoverStack).toHaveBeenCalledExactlyOnceWith({ reason: "collab_stuck_connecting:notes:3" });

  // Exactly the interval later is late enough, since only a shorter wait is refused.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 600_000);
  stuck(5);
  expect(recoverStack).toHaveBeenCalledTimes(2);
});
