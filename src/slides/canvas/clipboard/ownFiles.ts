/*
 * Replaces the stored files that elements refer to with copies made through the API. The ids are
 * gathered from the elements' JSON, copied side by side, then swapped in that same JSON, so the
 * result is new objects and the input stays as it was.
 */
import { STORAGE } from "#protocol/api/storage.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { STORED_ASSET } from "../../elements/assets.ts";

const log = createLogger("KivSlide");
/**
 * `matchAll` throws without the `g` flag, and `replace` would swap only the first match.
 */
const STORED_FILE = new RegExp(`${STORED_ASSET}([\\w-]+)`, "g");

/**
 * The set lets a picture used twice be copied once, so both uses share the new id.
 */
export const filesIn = (elements: readonly SlideElement[]): string[] => [
  ...new Set(Array.from(JSON.stringify(elements).matchAll(STORED_FILE), ([, id]) => id!)),
];

/** Elements from another deck with copies of their pictures and films: a stored file belongs to one deck alone. */
export async function withOwnFiles(elements: readonly SlideElement[]): Promise<SlideElement[]> {
  const organization_id = accounts().organizationId() ?? undefined;
  const copies = await Promise.all(
    filesIn(elements).map(async (id) => {
      try {
        const body = organization_id ? { organization_id } : {};
        return [id, (await apiService.call(STORAGE.COPY(id), { body })).file_id] as const;
      } catch (error) {
        log.warn("a pasted file can't be copied:", error);
        // An id that maps to itself keeps its old reference, and one failure doesn't reject the
        // whole paste.
        return [id, id] as const;
      }
    }),
  );
  const copyOf = new Map(copies);
  const text = JSON.stringify(elements).replace(
    STORED_FILE,
    (_, id: string) => STORED_ASSET + copyOf.get(id)!,
  );
  return JSON.parse(text) as SlideElement[];
}
