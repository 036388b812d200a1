/*
 * Checks how `notify.confirm` finds its answer: from the overlay, from a promise that settles it,
 * or from the page. Each test puts its own overlay on `window.Norvane` and records what is sent
 * there.
 */
import { expect, test, vi } from "vitest";
import type { ConfirmResult, OverlayMessage, OverlayOperations } from "#protocol/host/overlay.ts";
import { notify } from "./notify.ts";

test("questions asked at the same time each get their own answer", async () => {
  const sent: OverlayMessage[] = [];
  const listeners = new Set<(result: ConfirmResult) => void>();
  window.Norvane = {
    overlay: {
      push: async (message) => void sent.push(message),
      onConfirmResult: (listener) => {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
    },
  };
  // Tells every listener, so that only the comparison of request ids keeps the answers apart.
  const answer = (message: OverlayMessage | undefined, confirmed: boolean) => {
    if (message?.type !== "confirm") throw new Error("no question was sent");
    for (const listener of listeners)
      listener({ type: "confirm-result", requestId: message.requestId, confirmed });
  };

  const first = notify.confirm({ title: "Delete?", destructive: true });
  const second = notify.confirm({ title: "Leave?" });
  // Answered in reverse order: matched by order instead of by id, the two results would be
  // swapped.
  answer(sent[1], true);
  answer(sent[0], false);

  expect(await Promise.all([first, second])).toEqual([false, true]);
  expect(sent[0]).toMatchObject({ type: "confirm", title: "Delete?", destructive: true });
  // Each question has to end its subscription once it is answered.
  expect(listeners.size).toBe(0);
});

test("a question that nobody needs to be asked any more answers itself", async () => {
  const sent: OverlayMessage[] = [];
  window.Norvane = {
    overlay: { push: async (message) => void sent.push(message), onConfirmResult: vi.fn() },
  };
  // No result ever comes from this overlay, so the second message can only stem from the settled
  // promise.
  void notify.confirm({ title: "End it?" }, Promise.resolve(true));
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  const { requestId } = sent[0] as { requestId: string };
  expect(sent[1]).toEqual({ type: "confirm-settled", requestId, confirmed: true });
});

test("a question of a window's first moments waits for the overlay", async () => {
  const sent = vi.fn();
  const ready = Promise.withResolvers<void>();
  // Has no `push` yet. The same object is filled in later, so `confirm` must read the functions
  // after the wait, not before.
  const overlay: Partial<OverlayOperations> = { whenReady: () => ready.promise };
  window.Norvane = { overlay };

  void notify.confirm({ title: "Leave?" });
  Object.assign(overlay, {
    push: async (message: OverlayMessage) => sent(message),
    onConfirmResult: vi.fn(),
  });
  expect(sent).not.toHaveBeenCalled();
  ready.resolve();
  await vi.waitFor(() => expect(sent).toHaveBeenCalledOnce());
});

test("without an overlay the page itself asks", async () => {
  window.Norvane = { overlay: {} };
  const ask = vi.fn(() => true);
  vi.stubGlobal("confirm", ask);

  // An empty description must not leave blank lines behind the title.
  expect(await notify.confirm({ title: "Delete?", description: "" })).toBe(true);
  await notify.confirm({ title: "Delete?", description: "It can't be undone." });
  expect(ask.mock.calls).toEqual([["Delete?"], ["Delete?\n\nIt can't be undone."]]);
});
