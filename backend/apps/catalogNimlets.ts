/*
 * Presents catalog entries as Nimlets that nobody here owns. Listing uses the catalog's list
 * alone, while looking at one loads its file, checks it against the Nimlet fields and hashes the
 * checked texts, so that an install can later be compared with what was seen. The prefix on the id
 * keeps these apart from stored Nimlets and is cut off again before the catalog is asked.
 */
import { z } from "zod";
import type { NimletDetail, NimletRecord } from "#protocol/api/nimlet.ts";
import { failure } from "../core/failure.ts";
import { check } from "../core/http.ts";
import type { Catalogs } from "./catalogs.ts";
import { hashOf, nimletFields } from "./nimlets.ts";
import { parseJson } from "./parseJson.ts";

const FROM_CATALOG = "catalog:";

export const isFromCatalog = (nimletId: string): boolean => nimletId.startsWith(FROM_CATALOG);

/** What can be taken from elsewhere. Its sites and texts are in its file, which is read when somebody looks at it. */
export async function listCatalogNimlets(
  catalogs: Catalogs,
  organizationId: string,
): Promise<NimletRecord[]> {
  const { nimlets } = await catalogs.read();
  return nimlets.map(({ id, name, description, source }) => ({
    ...NOBODYS,
    id: FROM_CATALOG + id,
    organization_id: organizationId,
    name,
    description,
    catalog_name: source,
  }));
}

export async function catalogNimlet(catalogs: Catalogs, nimletId: string): Promise<NimletDetail> {
  const id = nimletId.slice(FROM_CATALOG.length);
  const entry = (await catalogs.read()).nimlets.find((each) => each.id === id);
  if (!entry) throw failure("NOT_FOUND");
  const texts = check(z.object(nimletFields), parseJson(await catalogs.load("nimlets", id)));
  return {
    ...NOBODYS,
    ...texts,
    icon_url: texts.icon_url ?? null,
    id: nimletId,
    organization_id: "",
    catalog_name: entry.source,
    texts_hash: hashOf(texts),
  };
}

/**
 * Declared below its users, which works because they read it when called, after the module has
 * been evaluated.
 */
const NOBODYS = {
  icon_url: null,
  status: "active" as const,
  sites: [],
  maker_name: "",
  is_own: false,
  created_at: "",
  updated_at: "",
};
