/*
 * Plays four windows against the guard without a bridge. The fake `emitTo` notes who is asked and
 * reacts on the spot, either with an answer or by closing the window. The second round has one
 * window refuse.
 */
import { expect, test } from "vitest";
import type { ExitRequest } from "#protocol/host/desktop.ts";
import type { Page } from "../bridge/connectedPages.ts";
import { createExitGuard } from "./exitGuard.ts";

test("every window is asked in its turn, until one wants to go on", async () => {
  const windows = ["first", "second", "closed", "last"].map((name) => {
    const closing = new AbortController();
    return { name, closing, signal: closing.signal, unsentBytes: 0 };
  });
  const asked: string[] = [];
  let stays: string | undefined;
  const guard = createExitGuard({
    listeningTo: () => windows,
    // It reacts before it returns, which works because the guard has stored the request and
    // listens for the abort before it emits.
    emitTo(page: Page, _channel: string, payload?: unknown) {
      const { name, closing } = windows.find((window) => window === page)!;
      const { requestId, speaksForAll } = payload as ExitRequest;
      asked.push(speaksForAll ? `${name}, for all` : name);
      // as somebody who closes the window in place of an answer
      if (name === "closed") closing.abort();
      else guard.answer({ requestId, choice: name === stays ? "cancel" : "continue" });
    },
  });

  expect(await guard.mayEnd()).toBe(true);
  // `splice(0)` also empties the list for the second round.
  expect(asked.splice(0)).toEqual(["first, for all", "second", "closed", "last"]);
  stays = "second";
  expect(await guard.mayEnd()).toBe(false);
  expect(asked).toEqual(["first, for all", "second"]);
});
