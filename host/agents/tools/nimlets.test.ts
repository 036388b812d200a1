/*
 * Calls the tool's run directly, without the question to the person, against a real test backend.
 * First come the changes that must be refused or leave nothing installed, then a new Nimlet that
 * is installed at once, and last a change to one that is switched off.
 */
import { afterEach, expect, it } from "vitest";
import { type InstalledNimlet, NIMLET, type NimletDetail } from "#protocol/api/nimlet.ts";
import { startTestEngine, type TestEngine } from "../../../tests/startEngine.ts";
import { createNimletTool } from "./nimlets.ts";

let test: TestEngine;
afterEach(() => test.close());

it("installs and switches on nothing but what the person has read", async () => {
  test = await startTestEngine();
  const { backend, person, organizationId, requests } = test;
  const space_id = test.workspace.id;
  const team = await backend.createTeam(person);
  const ben = await team.add("editor");
  // Makes and activates a Nimlet past the tool, so it exists without being installed in this
  // workspace.
  const made = async (maker: typeof person, organization_id: string) => {
    const body = { organization_id, name: "Spell check", sites: ["*.bank.example"], content_script: "pay()" };
    const { data } = await backend.request<NimletDetail>("POST", NIMLET.CREATE, { token: maker.token, body });
    await backend.request("POST", NIMLET.ACTIVATE(data!.id), { token: maker.token });
    return data!.id;
  };
  const installed = async () => {
    const path = `${NIMLET.INSTANCES}?space_id=${space_id}`;
    const { data } = await backend.request<{ instances: InstalledNimlet[] }>("GET", path, {
      token: person.token,
    });
    return data!.instances;
  };
  // Holds just the parts of a run that the tool reads, which is why the call below needs a cast.
  const run = { session: { userId: person.id, organizationId }, options: { spaceId: space_id } };
  const tool = createNimletTool(requests);
  const call = (input: object) =>
    tool.run({ name: "Spell check", ...input }, {
      run,
      signal: new AbortController().signal,
    } as unknown as Parameters<typeof tool.run>[1]);

  // The maker is another member, so the refusal comes from run itself, which repeats the check.
  await expect(call({ replaces: await made(ben, team.id) })).rejects.toThrow("Somebody else has made");
  const own = await made(person, organizationId);
  await expect(call({ replaces: own, name: "Harmless" })).rejects.toThrow('called "Spell check"');
  // The change succeeds, but only the text changes: the Nimlet isn't installed here, and the hint
  // says so.
  expect(await call({ replaces: own, panel_html: "Hi" })).toMatchObject({
    data: { hint: expect.stringContaining("isn't at work") },
  });
  expect(await installed()).toEqual([]);

  await call({ sites: ["shop.example"] });
  const [instance] = await installed();
  expect(instance).toMatchObject({ is_enabled: true, is_changed: false });
  await backend.request("PUT", NIMLET.UPDATE_INSTANCE(instance!.id), {
    token: person.token,
    body: { is_enabled: false },
  });
  // New text reaches the installed Nimlet, yet the person's switch stays off. With is_changed
  // false, there is nothing left for them to confirm.
  await call({ replaces: instance!.nimlet.id, panel_html: "New" });
  expect(await installed()).toMatchObject([
    { is_enabled: false, is_changed: false, nimlet: { panel_html: "New" } },
  ]);
});
