import "fake-indexeddb/auto";
import { expect, test } from "vitest";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { createFieldSaver } from "./fieldSaver.ts";
import { holdFields } from "./waitingFields.ts";

test("a title waits on this computer until the server has it, and a later one until that has come, too", async () => {
  fillAccountsPort({ userId: () => "ann" });
  const nextWindow = async () => {
    const waiting = holdFields("diary", () => "home");
    await waiting.ready;
    return waiting.fields();
  };
  const answers: (() => void)[] = [];
  const saver = createFieldSaver({
    waiting: holdFields("diary", () => "home"),
    send: () => new Promise<void>((resolve) => answers.push(resolve)),
    onWaiting: () => undefined,
    onRefused: () => undefined,
  });

  const first = saver.save({ title: "Diary" });
  expect(await nextWindow()).toEqual({ title: "Diary" });
  const second = saver.save({ title: "Diary of a train" });
  answers[0]!();
  await first;
  expect(await nextWindow()).toEqual({ title: "Diary of a train" });
  answers[1]!();
  await second;
  expect(await nextWindow()).toEqual({});
  saver.end();
});
