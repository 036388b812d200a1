/*
 * Checks runCreateAction with hand-built actions: a shared flag admits one creation at a time, a
 * failure releases it and reaches the person as a toast, and a switched-off app never gets as far
 * as `create`.
 */
import { expect, test, vi } from "vitest";
import i18n from "#src/services/i18n.ts";
import { getMessageController } from "#src/ui/toast.tsx";
import { runCreateAction } from "./createActions.ts";

const action = (create: () => Promise<unknown>, more: object = {}) => ({
  creatingRef: { current: false },
  appId: "kivdata",
  appLabel: "Tables",
  isAppEnabled: () => true,
  t: i18n.t,
  onSuccess: vi.fn(),
  create,
  ...more,
});

test("two clicks create one thing, and a failure leaves the button usable", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const creatingRef = { current: false };
  const setBusy = vi.fn();
  const create = vi.fn(async (): Promise<unknown> => "table");
  const first = action(create, { creatingRef, setBusy });
  // The first call sets the shared ref before its first await, so the second, started right after
  // it, returns without creating.
  await Promise.all([runCreateAction(first), runCreateAction(action(create, { creatingRef }))]);
  expect(create).toHaveBeenCalledOnce();
  expect(first.onSuccess).toHaveBeenCalledExactlyOnceWith("table");

  create.mockRejectedValueOnce(new Error("quota"));
  await runCreateAction(first);
  // One true/false pair for each run of the first action, the failed one included.
  expect(setBusy.mock.calls.flat()).toEqual([true, false, true, false]);
  expect(getMessageController().getItems()).toMatchObject([{ description: "quota" }]);
});

test("nothing is created in an app that is switched off", async () => {
  const create = vi.fn();
  await runCreateAction(action(create, { isAppEnabled: () => false }));
  expect(create).not.toHaveBeenCalled();
});
