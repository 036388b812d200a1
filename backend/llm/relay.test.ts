import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CreatedProvider, LLM_MODEL, LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { HOST_HEADER, HOST_KEY_FILE, HOST_KEY_HEADER } from "#protocol/api/notice.ts";
import { startTestBackend, type TestBackend } from "../testing.ts";

let backend: TestBackend;
beforeEach(async () => void (backend = await startTestBackend()));
afterEach(() => backend.close());

/** A service that thinks for ever, and knows whether somebody still waits for it. */
async function startThinker() {
  const thinker = { url: "", hasBegun: false, isLeft: false, close: () => void server.close() };
  const server = createServer((request, response) => {
    if (!request.url?.endsWith("/chat/completions"))
      return response.end(JSON.stringify({ data: [{ id: "thinker" }] }));
    thinker.hasBegun = true;
    return response.on("close", () => (thinker.isLeft = true));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  thinker.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  return thinker;
}

it("a service stops when the person does, also before its first word", async () => {
  const thinker = await startThinker();
  const { token, ...person } = await backend.signUp();
  const { organization_id: id } = await backend.createWorkspace({ token, ...person });
  const { data } = await backend.request<CreatedProvider>("POST", LLM_ORGANIZATION.CREATE_PROVIDER(id), {
    token,
    body: {
      provider_name: "openai_compatible",
      provider_key: "mine",
      display_name: "Mine",
      base_url: thinker.url,
      discover_models: true,
    },
  });
  const stop = new AbortController();
  const asking = fetch(`${backend.url}/api${LLM_MODEL.RELAY(data!.models[0]!.id)}/chat/completions`, {
    method: "POST",
    headers: {
      authorization: `Bearer ${token}`,
      "content-type": "application/json",
      [HOST_HEADER]: "test",
      [HOST_KEY_HEADER]: readFileSync(join(backend.dataDir, HOST_KEY_FILE), "utf8"),
    },
    body: JSON.stringify({ stream: true, messages: [] }),
    signal: stop.signal,
  });
  await expect.poll(() => thinker.hasBegun).toBe(true);
  stop.abort();
  await expect(asking).rejects.toThrow();
  await expect.poll(() => thinker.isLeft, { timeout: 5_000 }).toBe(true);
  thinker.close();
});
