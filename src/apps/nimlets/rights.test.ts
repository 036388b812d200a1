import { afterEach, expect, test, vi } from "vitest";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { answerNimlet } from "./answerNimlet.ts";
import { useNimletStore } from "./useNimletStore.ts";

afterEach(() => void delete window.Norvane);

test("a Nimlet that wants two tables at once has its person asked about one after the other", async () => {
  fillAccountsPort({ userId: () => "me" });
  window.Norvane = {
    apiRequest: async ({ url }: { url: string }) => {
      const id = /\/(prices|shops)\b/.exec(url)?.[1];
      return { status: 200, headers: {}, data: { success: true, data: { id, name: id } } };
    },
  } as never;
  const nimlet = { name: "Price marker", status: "active" };
  const allowed = { tables: {}, automations: {} };
  const instance = { id: "marker", nimlet, allowed, is_enabled: true, is_changed: false };
  queryClient.setQueryData(["nimlets", "instances", "shop"], [instance]);

  const tables = ["prices", "shops"];
  const writing = tables.map((table, nimlet) =>
    answerNimlet("marker", { nimlet, name: "writeRecords", args: [table, [{ Name: "Tea" }]] }),
  );
  for (const table of tables) {
    await vi.waitFor(() => expect(useNimletStore.getState().question?.name).toBe(table), 2_000);
    useNimletStore.getState().question!.answer(true);
  }
  expect((await Promise.all(writing)).map((word) => "error" in word)).toEqual([false, false]);
});
