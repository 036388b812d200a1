/*
 * Runs `bridgedFetch` against a fake host and checks both directions: what record each kind of
 * body becomes on its way out, and what Response is made of the host's answer. The helper puts the
 * fake on the window anew for each exchange and returns what was sent together with the response.
 */
import { expect, test } from "vitest";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import { bridgedFetch } from "./bridgedFetch.ts";

async function exchange(init: RequestInit, answer: object) {
  let sent: ApiProxyRequest | undefined;
  window.Norvane = {
    apiRequest: async (request) => {
      sent = request;
      return answer as never;
    },
  };
  return { response: await bridgedFetch(new URL("https://a.example/x?y=1"), init), sent };
}

/**
 * The outer nines would show up if a view's bounds were ignored: positions 1 to 2 hold just 1 and
 * 255.
 */
const bytes = new Uint8Array([9, 1, 255, 9]);
const form = new FormData();
form.append("file", new File([bytes], "a"));
form.append("note", "é");

test.each([
  ["text", "plain", { body: "plain" }],
  ["the viewed bytes only", bytes.subarray(1, 3), { body: "Af8=", bodyEncoding: "base64" }],
  ["a blob", new Blob([bytes]), { body: "CQH/CQ==", bodyEncoding: "base64" }],
  [
    "a form",
    form,
    {
      multipartEntries: [
        { name: "file", filename: "a", bytes },
        { name: "note", base64: "w6k=" },
      ],
    },
  ],
])("sends %s", async (_name, body, record) => {
  const { sent } = await exchange({ method: "PUT", headers: [["X-A", "1"]], body }, { status: 200 });
  expect(sent).toMatchObject({
    url: "https://a.example/x?y=1",
    method: "PUT",
    headers: { "X-A": "1" },
    ...record,
  });
});

test("answers as the standard function does", async () => {
  // The answer names no status, so this also covers the defaults of 200 and "OK".
  const { response } = await exchange({}, { data: { ok: 1 }, headers: { "X-B": ["1", "2"], "X-C": null } });
  expect([response.status, response.statusText, await response.text()]).toEqual([200, "OK", '{"ok":1}']);
  expect(response.headers.get("x-b")).toBe("1, 2");

  for (const data of [{ __isBinary: true, __buffer: "Af8=" }, new Uint8Array([1, 255])]) {
    const binary = await exchange({}, { status: 206, data });
    expect([...new Uint8Array(await binary.response.arrayBuffer())]).toEqual([1, 255]);
  }

  // Even an empty string counts as a body for a Response, which throws for one with 204.
  const empty = await exchange({ method: "DELETE" }, { status: 204, data: "" });
  expect([empty.response.status, empty.response.body]).toEqual([204, null]);
});
