import { readSharedName, sharedName } from "#protocol/collab.ts";
import type { SlideProjectRow } from "../schema.ts";

/** The name under which a deck's pages are edited together. */
export const nameOf = ({ id, organization_id }: Pick<SlideProjectRow, "id" | "organization_id">) =>
  sharedName(organization_id, "slide", id);

/** The deck whose pages are edited under this name; nothing for names of other things. */
export function projectIn(name: string): string | undefined {
  const named = readSharedName(name);
  return named?.type === "slide" ? named.id : undefined;
}
