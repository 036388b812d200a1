/*
 * Exercises the registry with an event that can be repeated for the names that failed, and with
 * the end of an account, which cuts off watches and shared requests.
 */
import { expect, test, vi } from "vitest";
import { singleFlight } from "./flow.ts";
import { registerResetAction, runAllResetActions, runResetActions } from "./resets.ts";
import { watchAccount } from "./watchAccount.ts";

test("a room that fails at an event is named and can be asked again; the others have done their part", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const notes = vi.fn();
  const tasks = vi.fn().mockRejectedValueOnce(new Error("no answer"));
  registerResetAction("notes", "reconnected", notes);
  registerResetAction("tasks", "reconnected", tasks);

  expect(await runResetActions("reconnected", "team")).toEqual(["tasks"]);
  // "tasks" rejects only once, so this second run, limited to it, succeeds and leaves "notes" at
  // one call.
  expect(await runResetActions("reconnected", "team", ["tasks"])).toEqual([]);
  expect([notes.mock.calls, tasks.mock.calls]).toEqual([[["team"]], [["team"], ["team"]]]);
});

test("what was asked for one account arrives at no other, nor does it share its requests", async () => {
  const loads = singleFlight<string>();
  const isSameAccount = watchAccount();
  const answer = Promise.withResolvers<string>();
  void loads.run("profile", () => answer.promise);
  const during: (() => boolean)[] = [];
  registerResetAction("notes", "reset", () => void during.push(watchAccount()));

  await runAllResetActions("logout");
  // The watch taken during the reset has ended too, because watches are ended both before and
  // after the actions.
  expect([isSameAccount(), during[0]!(), watchAccount()()]).toEqual([false, false, true]);
  // The earlier "profile" request never settles, so joining it would hang here.
  expect(await loads.run("profile", async () => "of the next user")).toBe("of the next user");
});
