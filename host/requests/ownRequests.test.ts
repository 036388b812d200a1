/*
 * Runs the host's own backend calls against a fake `send` that records each request, so no network
 * is involved. The fake backend refuses the old token with 401 and takes the new one, which drives
 * a call through refusal, renewal and second sending. The tests differ in who asks, which headers
 * the answers bear and whether a run is named.
 */
import { expect, it, vi } from "vitest";
import { CHAT } from "#protocol/api/chat.ts";
import { AGENT_RUN_HEADER } from "#protocol/api/notice.ts";
import { SERVICE_ANSWER_HEADER } from "#protocol/api/llm.ts";
import type { HttpAnswer, HttpRequest } from "./client.ts";
import { BackendRefusal, createOwnRequests } from "./ownRequests.ts";

/** A host whose person is "ada", and a backend that takes the renewed token alone. */
function setup({ headers = {} }: { headers?: Record<string, string> } = {}) {
  // Shared by `credentials` and `refreshAccessToken`: the second sending looks the token up again,
  // so the renewal has to change what `credentials` gives.
  let accessToken = "old";
  const sent = new Array<HttpRequest>();
  const answerOf = (status: number, body: object): HttpAnswer =>
    ({
      status,
      headers,
      body: { text: async () => JSON.stringify(body), dump: async () => undefined },
    }) as unknown as HttpAnswer;
  const refreshAccessToken = vi.fn(async () => ({ accessToken: (accessToken = "new") }));
  const requests = createOwnRequests({
    apiBaseUrl: "http://backend/api",
    headers: () => ({ "x-host": "1" }),
    auth: {
      credentials: async () => ({ accessToken, refreshToken: "", user: { id: "ada" } }),
      refreshAccessToken,
    },
    async send(request) {
      sent.push(request);
      return request.headers.authorization === "Bearer new"
        ? answerOf(200, { success: true, data: "the session" })
        : answerOf(401, { success: false, code: "TOKEN_EXPIRED", message: "Expired" });
    },
  });
  return { requests, sent, refreshAccessToken };
}

it("renews a token that has run out and sends the request once more", async () => {
  const { requests, sent } = setup();
  expect(await requests.call("ada", CHAT.SESSION("s"), { method: "GET" })).toBe("the session");
  expect(sent.map(({ url, headers }) => [url, headers.authorization])).toEqual([
    ["http://backend/api/chat/sessions/s", "Bearer old"],
    ["http://backend/api/chat/sessions/s", "Bearer new"],
  ]);
});

it("never asks for one person with the token of another", async () => {
  const { requests, sent } = setup();
  // Only "ada" is signed in, so the look-up of the token throws before anything is sent, and
  // `sent` stays empty.
  const asked = requests.call("eve", CHAT.SESSION("s"), { method: "GET" });
  await expect(asked).rejects.toMatchObject({ code: "SIGNED_OUT" });
  expect(sent).toEqual([]);
});

it("leaves the token alone when a model's service refuses its key", async () => {
  // With this header on the answer, a 401 goes back at once, without renewal, and becomes the
  // refusal that its envelope describes.
  const { requests, refreshAccessToken } = setup({ headers: { [SERVICE_ANSWER_HEADER]: "1" } });
  const asked = requests.call("ada", CHAT.SESSION("s"), { method: "GET" });
  await expect(asked).rejects.toEqual(new BackendRefusal(401, "TOKEN_EXPIRED", "Expired"));
  expect(refreshAccessToken).not.toHaveBeenCalled();
});

it("says which agent's run it asks for", async () => {
  const { requests, sent } = setup();
  const run = { runId: "run", session: { sessionId: "session" } };
  await requests.call("ada", CHAT.SESSION("s"), { method: "GET", run });
  // The last request is the one sent again after the 401, so the run has to survive the renewal
  // too.
  expect(sent.at(-1)!.headers[AGENT_RUN_HEADER]).toBe("run session");
});
