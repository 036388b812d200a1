import { z } from "zod";
import { RESOURCE_ALIASES, RESOURCE_TYPES, type ResourceType } from "#protocol/api/resource.ts";

/** The type of a resource by whichever of its names it is called; nothing for other names. */
export function resourceTypeOf(name: string): ResourceType | undefined {
  return RESOURCE_TYPES.find((type) => type === name) ?? RESOURCE_ALIASES[name];
}

/** Several, separated by commas. Those that nobody knows match nothing. */
export const resourceTypes = z
  .string()
  .transform((names) => names.split(",").map((name) => resourceTypeOf(name.trim()) ?? name));
