/*
 * Drives AppHostClient through a fake transport and checks what it sends, how it unwraps answers,
 * and how it follows changes of context. The fake keeps each request and gives the same status and
 * body every time, so a test picks one answer and looks at either side of the exchange. Nothing
 * touches a network or a real session.
 */
import { expect, test, vi } from "vitest";
import { AppHostClient, type AppHostRequest, type TransportRequest } from "./appHostClient.ts";

function clientAnswering(status: number, data: unknown) {
  const sent: TransportRequest[] = [];
  // The base ends in a slash and some endpoints lack a leading one, so the expected addresses also
  // prove that exactly one slash joins them.
  const client = AppHostClient.fromContext({
    appId: "app",
    spaceId: "s1",
    organizationId: "o1",
    baseApiUrl: "https://a.example/api/",
    getAccessToken: async () => "token",
    httpTransport: async (request) => {
      sent.push(request);
      return { status, data };
    },
  });
  return { client, sent };
}

// Parameters that are null or undefined are left out of the address. A DELETE drops its body along
// with the content type, and an Authorization header from the caller wins over the client's token.
test.each<[Partial<AppHostRequest>, Partial<TransportRequest>]>([
  [
    { method: "GET", params: { page: 1, q: null } },
    { url: "https://a.example/api/items?page=1", headers: { Authorization: "Bearer token" } },
  ],
  [
    { method: "DELETE", params: { q: undefined }, body: { a: 1 } },
    { url: "https://a.example/api/items", headers: { Authorization: "Bearer token" } },
  ],
  [
    { method: "POST", body: { a: 1 }, headers: { Authorization: "own" } },
    {
      url: "https://a.example/api/items",
      headers: { Authorization: "own", "Content-Type": "application/json" },
      body: '{"a":1}',
    },
  ],
])("sends %j", async (options, request) => {
  const { client, sent } = clientAnswering(200, { items: [] });
  // The options come last, so each row's method replaces the GET.
  await client.request({ endpoint: "items", method: "GET", ...options });
  expect(sent).toEqual([{ method: options.method, ...request }]);
});

// Rows run from the envelope's data, through fields kept when there is no data, to failures. A
// success with nothing but a message becomes an empty object, and a message without any success
// flag counts as a failure even with status 200.
test.each([
  ["data", { success: true, data: [1] }, [1]],
  ["fields beside an empty envelope", { success: true, total: 3 }, { success: true, total: 3 }],
  ["a bare success", { success: true, message: "ok" }, {}],
  ["a body without envelope", [1, 2], [1, 2]],
  ["a failure, in spite of its data", { success: false, data: 1, detail: "why" }, new Error("why")],
  ["a message without success", { message: "what" }, new Error("what")],
])("unwraps %s", async (_name, body, result) => {
  const answer = clientAnswering(200, body).client.request({ endpoint: "/x", method: "GET" });
  // Given an Error object, toThrow compares the messages.
  if (result instanceof Error) await expect(answer).rejects.toThrow(result);
  else await expect(answer).resolves.toEqual(result);
});

test("only the expected status counts as success", async () => {
  // 201 isn't accepted for a POST unless the caller lists it. The same answer is first an error
  // that carries its code and data, then, with 201 allowed, simply its data, 7.
  const { client } = clientAnswering(201, { message: "made", code: "MADE", data: 7 });
  const create = { endpoint: "/x", method: "POST", body: {} };
  await expect(client.request(create)).rejects.toMatchObject({
    message: "made",
    status: 201,
    code: "MADE",
    data: 7,
  });
  await expect(client.request({ ...create, expectedStatus: [200, 201] })).resolves.toBe(7);
});

test("follows the workbench until it is destroyed", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { client } = clientAnswering(200, {});
  const listener = vi.fn();
  // Registered first on purpose: its error must not keep the next listener from being called.
  client.onContextUpdate(() => {
    throw new Error("broken listener");
  });
  client.onContextUpdate(listener);
  client.pushContextUpdate({ spaceId: null });
  // An update changes just the fields it names. Null is a value of its own and clears the space,
  // while the organization stays "o1".
  expect([client.getSpaceId(), client.getOrganizationId()]).toEqual([null, "o1"]);
  expect(listener).toHaveBeenCalledWith({ spaceId: null });

  // After this, updates are ignored, so the organization is still "o1", and requests are rejected.
  client.destroy();
  client.pushContextUpdate({ organizationId: "o2" });
  expect(client.getOrganizationId()).toBe("o1");
  await expect(client.request({ endpoint: "/x", method: "GET" })).rejects.toThrow(
    "Client has been destroyed",
  );
});
