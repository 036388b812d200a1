/*
 * Runs folder states over a variable that stands in for the folder, and checks which pairs of
 * states are reported as somebody's work.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { createFolderStates } from "./folderStates.ts";

afterEach(() => void vi.useRealTimers());

test("what a person does between two commands stays theirs, also when the clock was set back", async () => {
  let content = "first";
  const stretches: unknown[] = [];
  const states = createFolderStates<string, string>(
    async () => content,
    async (from, to) => void stretches.push([from.state, to.state]),
  );
  await states.enter("agent");
  content = "by the agent";
  await states.leave("agent");

  // Only Date goes back an hour; sleep and performance.now stay real. The 60 ms therefore outlast
  // the 50 ms for which a state is fresh, and enter has to take a new one.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 3_600_000 });
  content = "by the person";
  await sleep(60);
  await states.enter("agent");
  content = "by the agent again";
  await states.leave("agent");

  expect(stretches).toEqual([
    ["first", "by the agent"],
    ["by the person", "by the agent again"],
  ]);
});

test("what a tool has just written isn't taken for a command's work", async () => {
  let content = "first";
  const stretches: unknown[] = [];
  const states = createFolderStates<string, string>(
    async () => content,
    async (from, to) => void stretches.push([from.state, to.state]),
  );
  await states.prepare();
  content = "by the tool";
  // Without this call the state from prepare would still be fresh, and the command's stretch would
  // begin at "first".
  states.outdate();
  await states.enter("command");
  content = "by the command";
  await states.leave("command");
  expect(stretches).toEqual([["by the tool", "by the command"]]);
});
