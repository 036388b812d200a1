/*
 * Runs the content server on a real port and asks for stored files with the right key, a file that
 * is refused, and a wrong key. Both failures must look alike: a 404 without an address.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { createContent } from "./content.ts";

test("a stored file is found for whoever may read it, and for nobody without the key", async () => {
  // `content` is declared below because it needs the port; the callback reads it only when a
  // request comes.
  const server = createServer((request, response) => content.answer(request, response));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  const content = createContent({
    host,
    pagesOrigin: "http://pages",
    pagesDir: "/none",
    filesKey: "key",
    frameOrigins: [],
    findFile: async () => null,
    findInSite: async () => null,
    async findStored(id) {
      if (id !== "mine") throw new Error("ACCESS_DENIED");
      return "http://backend/content/mine?signed";
    },
  });
  const ask = async (path: string) => {
    // Following the redirect would hide the status and the location.
    const { status, headers } = await fetch(`http://${host}${path}`, { redirect: "manual" });
    return [status, headers.get("location")];
  };
  expect(await ask("/stored/key/mine")).toEqual([302, "http://backend/content/mine?signed"]);
  expect(await ask("/stored/key/others")).toEqual([404, null]);
  expect(await ask("/stored/guess/mine")).toEqual([404, null]);
});
