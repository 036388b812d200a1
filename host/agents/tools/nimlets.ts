import { z } from "zod";
import {
  type CreateNimletRequest,
  LONGEST_NIMLET_FILE,
  MOST_NIMLET_SITES,
  NIMLET,
  NIMLET_FILES,
} from "#protocol/api/nimlet.ts";
import type { OwnRequests } from "../../requests/ownRequests.ts";
import type { Tool } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";
import { explainAs, placeOf } from "./resources.ts";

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
    .describe("nimlet_id of an earlier one of this person that this one changes"),
});

/** An agent writes a helper for web pages. The person reads where it will work, and their yes installs it. */
export function createNimletTool(requests: Pick<OwnRequests, "call">): Tool<z.infer<typeof input>> {
  return {
    name: "create_nimlet",
    description:
      "Installs a small helper beside web pages in this workspace. Its parts speak by `nimlet`: agent(text), notify(text), get(key), set(key, value), send(message), onMessage(listener), writeRecords(tableId, records), runAutomation(id).",
    input,
    access: () => [{ kind: "object", name: "nimlets", writes: true, asks: "always" }],
    async run({ replaces, ...nimlet }, { run, signal }) {
      const { userId, organizationId } = run.session;
      const { space_id } = placeOf(run);
      if (!space_id) throw new ToolFailure("host_unsupported", "Nimlets need a workspace.");
      const detail = await (
        replaces ? change(replaces, nimlet) : create({ ...nimlet, organization_id: organizationId })
      ).catch(explainAs("Nimlet"));
      const { id, name, sites, texts_hash } = detail;
      const body = { nimlet_id: id, space_id, texts_hash };
      await requests
        .call(userId, NIMLET.INSTALL, { method: "POST", body, signal })
        .catch(explainAs("workspace"));
      return { success: true, data: { nimlet_id: id, name, sites } };

      function create(body: CreateNimletRequest) {
        return requests.call(userId, NIMLET.CREATE, { method: "POST", body, signal });
      }

      /** Those of its texts that are given. */
      async function change(nimletId: string, given: typeof nimlet) {
        for (const file_type of NIMLET_FILES) {
          const content = file_type === "sites" ? given.sites?.join("\n") : given[file_type];
          const body = content !== undefined && { file_type, content };
          if (body)
            await requests.call(userId, NIMLET.UPDATE_FILE(nimletId), { method: "PUT", body, signal });
        }
        return requests.call(userId, NIMLET.DETAIL(nimletId), { method: "GET", signal });
      }
    },
  };
}
