/*
 * Checks that reading an organization's sessions follows the pages to the end: 1,200 ids come as
 * pages of 500, 500 and 200, joined in their order, and the short third page ends the reading.
 */
import { expect, test } from "vitest";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import { readAllSessions } from "./shareableSessions.ts";

test("old tasks can be shared as well, however many there are", async () => {
  const ids = Array.from({ length: 1_200 }, (_, index) => `s${index}`);
  window.Norvane = {
    async apiRequest({ url }: ApiProxyRequest) {
      const query = new URL(url, "http://backend").searchParams;
      // The first request has no cursor that is among the ids, so -1 + 1 starts at 0; after s499
      // the page starts at 500.
      const start = ids.indexOf(query.get("before") ?? "") + 1;
      const sessions = ids.slice(start, start + Number(query.get("limit"))).map((id) => ({ id }));
      return { status: 200, headers: {}, data: { success: true, data: { sessions } } };
    },
  };
  expect((await readAllSessions("o")).map(({ id }) => id)).toEqual(ids);
});
