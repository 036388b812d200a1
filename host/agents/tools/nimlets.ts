/*
 * Lets an agent write a helper for web pages, or change one that the person has made before. The
 * input is checked before the person is asked and again when the tool runs. A new Nimlet is
 * created and then installed in the run's workspace. With replaces, just the given texts are
 * overwritten, and nothing is installed or switched on, since the person has read no more than
 * those texts.
 */
import { z } from "zod";
import {
  isAtWork,
  LONGEST_NIMLET_FILE,
  MOST_NIMLET_SITES,
  NIMLET,
  NIMLET_FILES,
  readSite,
} from "#protocol/api/nimlet.ts";
import type { OwnRequests } from "../../requests/ownRequests.ts";
import type { CheckJob, Tool } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";
import { explainAs, placeOf } from "./resources.ts";

/**
 * One schema for the four text parts; each use gives it its own description.
 */
const text = z.string().max(LONGEST_NIMLET_FILE).optional();
const input = z.object({
  name: z.string().min(1).max(100),
  description: z.string().max(500).optional(),
  sites: z
    .array(z.string())
    .max(MOST_NIMLET_SITES)
    .optional()
    .describe('Where content_script works, as few as possible: "shop.example.com", "*.example.com"'),
  panel_html: text.describe("A page beside the web page, without network"),
  content_script: text.describe("JavaScript that may read and change pages of the sites"),
  background_script: text.describe("JavaScript that connects the others, without network"),
  agent_instructions: text.describe("What stands before its questions to an agent"),
  replaces: z
    .string()
    .optional()
    .describe("nimlet_id of an earlier one that this person has made: its parts that are given change"),
});

/** An agent writes a helper for web pages. The person reads where it will work, and their yes installs it. */
export function createNimletTool(requests: Pick<OwnRequests, "call">): Tool<z.infer<typeof input>> {
  async function check({ replaces, name, sites = [] }: z.infer<typeof input>, { run, signal }: CheckJob) {
    if (!placeOf(run).space_id) throw new ToolFailure("host_unsupported", "Nimlets need a workspace.");
    // Blank entries are passed over, so ["", "shop.example.com"] gives no complaint. The first
    // entry that readSite can't read is named in the failure.
    const unknown = sites.find((site) => site.trim() && !readSite(site));
    if (unknown !== undefined)
      throw new ToolFailure(
        "invalid_param_format",
        `"${unknown}" is no site. Write "shop.example.com" or "*.example.com".`,
      );
    // The rest concerns changes; a new Nimlet has no maker or earlier name to compare with.
    if (!replaces) return;
    const before = await requests
      .call(run.session.userId, NIMLET.DETAIL(replaces), { signal, method: "GET" })
      .catch(explainAs("Nimlet"));
    if (!before.is_own)
      throw new ToolFailure(
        "permission_denied",
        `Somebody else has made "${before.name}". The person can install it from the Nimlets panel, where they read what it may do.`,
      );
    // The person sees the name from this call when they are asked. Were another one allowed, they
    // could say yes to "Harmless" and change "Spell check".
    if (before.name !== name)
      throw new ToolFailure(
        "invalid_param_format",
        `This Nimlet is called "${before.name}". Name it so, for the person to know what they change.`,
      );
  }

  return {
    name: "create_nimlet",
    description:
      "Installs a small helper beside web pages in this workspace. Its parts speak by `nimlet`: agent(text), notify(text), get(key), set(key, value), send(message), onMessage(listener), writeRecords(tableId, records), runAutomation(id).",
    input,
    access: () => [{ kind: "object", name: "nimlets", writes: true, asks: "always" }],
    check,
    async run(given, job) {
      // Looks again after the person's yes, as the Nimlet may have been renamed meanwhile, and for
      // callers that go straight to run. It also ensures the space_id that is read below.
      await check(given, job);
      // Takes replaces out, which is for this tool alone and doesn't belong in the body of the new
      // Nimlet.
      const { replaces, ...nimlet } = given;
      const { run, signal } = job;
      const { userId, organizationId } = run.session;
      const space_id = placeOf(run).space_id!;
      const call = { signal };
      // The catch here covers all requests within change, which therefore have none of their own.
      if (replaces) return { success: true, data: await change(replaces).catch(explainAs("Nimlet")) };
      const body = { ...nimlet, organization_id: organizationId };
      const { id, name, sites, texts_hash } = await requests
        .call(userId, NIMLET.CREATE, { ...call, method: "POST", body })
        .catch(explainAs("Nimlet"));
      // Needs the id and the hash from the answer above, so the two requests can't run side by
      // side. The hash tells which texts are meant to be installed.
      await requests
        .call(userId, NIMLET.INSTALL, {
          ...call,
          method: "POST",
          body: { nimlet_id: id, space_id, texts_hash },
        })
        .catch(explainAs("workspace"));
      return { success: true, data: { nimlet_id: id, name, sites } };

      /**
       * Changes those texts of a Nimlet that are given, which is all that the person has read here. Where it is at
       * work, it goes on with them; elsewhere they install it themselves, where they are told all that it may do.
       */
      async function change(id: string) {
        // Read ahead of the changes, for the name and the sites in case the Nimlet isn't installed
        // here.
        const before = await requests.call(userId, NIMLET.DETAIL(id), { ...call, method: "GET" });
        for (const file_type of NIMLET_FILES) {
          // Sites are sent as one text with a site on each line: ["a.example", "b.example"]
          // becomes "a.example\nb.example". An empty list gives an empty text, which isn't
          // undefined and so is sent too, while a part that is left out stays as it was.
          const content = file_type === "sites" ? nimlet.sites?.join("\n") : nimlet[file_type];
          if (content === undefined) continue;
          const body = { file_type, content };
          await requests.call(userId, NIMLET.UPDATE_FILE(id), { ...call, method: "PUT", body });
        }
        // Asked after the changes, so that the instance shows the state that they have led to.
        const { instances } = await requests.call(userId, NIMLET.INSTANCES, {
          ...call,
          method: "GET",
          query: { space_id },
        });
        const here = instances.find((instance) => instance.nimlet.id === id);
        const isWorking = here !== undefined && isAtWork(here);
        // Without an instance, the sites in before are from ahead of the change, so given ones
        // take their place: old ["a.example"] and new ["b.example"] report ["b.example"].
        const { name, sites } = here?.nimlet ?? { ...before, sites: nimlet.sites ?? before.sites };
        const hint = "It isn't at work here. The person can switch it on in the Nimlets panel.";
        // The hint comes both when the Nimlet isn't installed here and when it is but isn't at
        // work.
        return { nimlet_id: id, name, sites, ...(!isWorking && { hint }) };
      }
    },
  };
}
