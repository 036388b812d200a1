/*
 * Serves one unchanged file under different start values and checks that the tag a browser holds
 * stops matching when the backend's address in the policy changes.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { PageStart } from "#protocol/host/environment.ts";
import { createPages } from "./pages.ts";

test("a browser that has the page gets it anew once the backend listens elsewhere", async () => {
  const folder = await mkdtemp(join(tmpdir(), "norvane-pages-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  await writeFile(join(folder, "index.html"), "<p>the same</p>");
  const ask = async (backend: string, etag = "") => {
    const environment = { BUILD_API_BASE_URL: backend } as PageStart["environment"];
    const start = { environment, contentOrigin: "http://content" } as PageStart;
    // Each call makes new pages with an empty store, so equal tags can only come from equal
    // content and headers, not from something remembered.
    const server: Server = createServer(createPages(folder, start, "http://pages"));
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const { status, headers } = await fetch(address, { headers: { "if-none-match": etag } });
    server.close();
    return { status, etag: headers.get("etag")!, policy: headers.get("content-security-policy") };
  };

  // The backend addresses are never called; they only end up in the policy.
  const { etag } = await ask("http://127.0.0.1:1/api");
  expect(await ask("http://127.0.0.1:1/api", etag)).toMatchObject({ status: 304 });
  // The file's bytes are the same as before, so only the policy can have changed the tag.
  const moved = await ask("http://127.0.0.1:2/api", etag);
  expect(moved).toMatchObject({ status: 200, policy: expect.stringContaining("http://127.0.0.1:2") });
});
