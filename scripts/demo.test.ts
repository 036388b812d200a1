/*
 * Fills a test backend and asks it, as the owner, for the organization's conversations, which must
 * contain one known message.
 */
import { expect, it } from "vitest";
import { IM } from "#protocol/api/im.ts";
import { startTestBackend } from "../backend/testing.ts";
import { fillShop } from "../tests/fillShop.ts";

it("prepares a demonstration in which colleagues have written", async () => {
  const backend = await startTestBackend();
  const { owner, id } = await fillShop(backend);
  const { data } = await backend.request("GET", `${IM.CONVERSATIONS}?organization_id=${id}`, {
    token: owner.token,
  });
  // Searched as one JSON text, so the message may stand at any depth.
  expect(JSON.stringify(data)).toContain("Can your Agent have a look?");
  await backend.close();
});
