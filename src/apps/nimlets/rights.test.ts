/*
 * Exercises answerNimlet and answerPageScript against a stubbed window.Norvane: questions to the
 * person, kept variables, and a page script whose instance must first be fetched. The tests share
 * the query client and the Nimlet store, so each uses an instance id of its own. The stub is
 * removed after each test.
 */
import { afterEach, expect, test, vi } from "vitest";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { answerNimlet } from "./answerNimlet.ts";
import { answerPageScript } from "./pageScripts.ts";
import { useNimletStore } from "./useNimletStore.ts";

afterEach(() => void delete window.Norvane);

test("a Nimlet that wants two tables at once has its person asked about one after the other", async () => {
  fillAccountsPort({ userId: () => "me" });
  window.Norvane = {
    apiRequest: async ({ url }: { url: string }) => {
      // The URL picks the record, whose name equals its id, so the loop below can compare the
      // question's name with the table's id.
      const id = /\/(prices|shops)\b/.exec(url)?.[1];
      return { status: 200, headers: {}, data: { success: true, data: { id, name: id } } };
    },
  } as never;
  const nimlet = { name: "Price marker", status: "active" };
  const allowed = { tables: {}, automations: {} };
  const instance = { id: "marker", nimlet, allowed, is_enabled: true, is_changed: false };
  queryClient.setQueryData(["nimlets", "instances", "shop"], [instance]);

  const tables = ["prices", "shops"];
  // Here `nimlet` is the index and numbers the calls 0 and 1. Both start before either is awaited,
  // or they wouldn't compete for the question.
  const writing = tables.map((table, nimlet) =>
    answerNimlet("marker", { nimlet, name: "writeRecords", args: [table, [{ Name: "Tea" }]] }),
  );
  for (const table of tables) {
    // The limit leaves room for the 500 ms that askPerson waits after an answer before it returns.
    await vi.waitFor(() => expect(useNimletStore.getState().question?.name).toBe(table), 2_000);
    useNimletStore.getState().question!.answer(true);
  }
  expect((await Promise.all(writing)).map((word) => "error" in word)).toEqual([false, false]);
});

test("a Nimlet gets back only what it has kept, and hears when that is too much", async () => {
  // With a server that only answers 503, a value that is read back can't have come from there.
  window.Norvane = { apiRequest: async () => ({ status: 503, headers: {}, data: null }) } as never;
  const instance = { id: "notes", nimlet: { status: "active" }, is_enabled: true, variables: {} };
  queryClient.setQueryData(["nimlets", "instances", "shop"], [instance]);
  const call = async (name: "get" | "set", ...args: unknown[]) => {
    const word = await answerNimlet("notes", { nimlet: 1, name, args });
    return "error" in word ? word.error : "value" in word && word.value;
  };
  // a function would end the frame to which it is sent
  expect(await call("get", "constructor")).toBeUndefined();
  // setVariable passes values through JSON, which turns the Date into its ISO text.
  await call("set", "seen", { at: new Date(0) });
  expect(await call("get", "seen")).toEqual({ at: "1970-01-01T00:00:00.000Z" });
  // three bytes for each sign
  expect(await call("set", "text", "茶".repeat(100_000))).toBe("This Nimlet keeps too much.");
});

test("a script in a web page is answered though its Nimlet isn't known in this window yet", async () => {
  const tell = vi.fn();
  // This instance stands only in the server's answer, not in the query cache, so the 3 has to come
  // by the request.
  const instance = { id: "early", nimlet: { status: "active" }, is_enabled: true, variables: { seen: 3 } };
  window.Norvane = {
    apiRequest: async () => ({
      status: 200,
      headers: {},
      data: { success: true, data: { instances: [instance] } },
    }),
    nimlets: { tell },
  } as never;
  const call = { nimlet: 1, name: "get" as const, args: ["seen"] };
  const page = { viewId: "v", spaceId: "market", url: "http://shop.example/" };
  await answerPageScript({ instanceId: "early", call, ...page });
  expect(tell).toHaveBeenCalledWith({ instanceId: "early", viewId: "v", word: { answer: 1, value: 3 } });
});
