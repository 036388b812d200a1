/*
 * Tests how naming by a model gets along with a person who is quicker, and with a backend that
 * ends. A local HTTP server plays the model and keeps each answer back as a callback in asked, so
 * the test decides when a name arrives. The steps build on each other: the counts of asked and
 * left run on through the whole test.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { startTestBackend, type TestBackend } from "../testing.ts";

let backend: TestBackend;
beforeEach(async () => void (backend = await startTestBackend()));
afterEach(() => backend.close());

/** A service that thinks of a name until the test lets it answer. */
async function startSlowService() {
  const asked = new Array<() => void>();
  let left = 0;
  const server = createServer((request, response) => {
    // Any other request, such as the search for models, is answered at once with a single model.
    if (!request.url?.endsWith("/chat/completions"))
      return response.end(JSON.stringify({ data: [{ id: "slow" }] }));
    // "close" also follows a finished answer. writableEnded tells the two apart, so left grows
    // only when the caller hangs up first.
    response.once("close", () => response.writableEnded || left++);
    const message = { role: "assistant", content: "The model’s" };
    return asked.push(() => response.end(JSON.stringify({ choices: [{ message }] })));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  return { url, asked, left: () => left, close: () => void server.close() };
}

it("a task keeps the name that the person gave while a model thought of one", async () => {
  const service = await startSlowService();
  const person = await backend.signUp();
  const { token } = person;
  const { id: workspace_id, organization_id } = await backend.createWorkspace(person);
  await backend.request("POST", LLM_ORGANIZATION.CREATE_PROVIDER(organization_id), {
    token,
    body: {
      provider_name: "openai_compatible",
      provider_key: "mine",
      display_name: "Mine",
      base_url: service.url,
      discover_models: true,
    },
  });
  // Comes back as soon as the request for a title is answered; the name itself is still being
  // waited for.
  const begin = async () => {
    const body = { organization_id, workspace_id };
    const { id } = (await backend.request<ChatSession>("POST", CHAT.CREATE, { token, body })).data!;
    await backend.request("POST", CHAT.GENERATE_TITLE(id), { token, body: { user_message: "Mend it" } });
    return id;
  };
  const titleOf = async (id: string) =>
    (await backend.request<ChatSession>("GET", CHAT.SESSION(id), { token })).data!.title;

  const named = await begin();
  // Waiting here fixes the order: asked[0] belongs to named and asked[1] to unnamed.
  await expect.poll(() => service.asked).toHaveLength(1);
  const unnamed = await begin();
  await expect.poll(() => service.asked).toHaveLength(2);
  await backend.request("PUT", CHAT.UPDATE(named), { token, body: { title: "My own" } });
  for (const answer of service.asked) answer();
  // its answer came last
  await expect.poll(() => titleOf(unnamed)).toBe("The model’s");
  expect(await titleOf(named)).toBe("My own");

  const errors = vi.spyOn(console, "error");
  await begin();
  await expect.poll(() => service.asked).toHaveLength(3);
  // The third request is still open. The first two were answered, so left goes from 0 to 1.
  await backend.crash();
  expect(service.left(), "nobody waits for a name once the backend ends").toBe(1);
  expect(errors).not.toHaveBeenCalled();
  service.close();
});
