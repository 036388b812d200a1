/*
 * Joins two sources into agent templates: the catalog list gives id, name and description, while
 * the template's own file, loaded in parallel with the others, gives avatar, rules and skill keys.
 */
import { z } from "zod";
import type { AgentTemplate } from "#protocol/api/agent.ts";
import type { Catalogs } from "./catalogs.ts";
import { parseJson } from "./parseJson.ts";

const template = z.object({
  avatar: z.string().startsWith("preset:").max(100).default("preset:code-engineer"),
  custom_rules: z.string().max(20_000).default(""),
  skill_keys: z.array(z.string().max(200)).max(50).default([]),
});

/** Templates from catalogs. One whose file can't be read is left out. */
export async function readTemplates(catalogs: Catalogs): Promise<AgentTemplate[]> {
  const { templates } = await catalogs.read();
  const read = await Promise.all(
    templates.map(async ({ id, name, description }) => {
      // A failed load becomes null, which the schema refuses, so flat() drops that template.
      const bytes = await catalogs.load("templates", id).catch(() => null);
      const { data } = template.safeParse(bytes && parseJson(bytes));
      return data ? [{ ...data, id: `catalog:${id}`, name, description }] : [];
    }),
  );
  return read.flat();
}
