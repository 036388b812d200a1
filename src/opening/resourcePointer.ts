import { encodeName } from "#protocol/diskNames.ts";
import { decoded } from "#protocol/values.ts";
/**
 * What a link names. A resource of Norvane is written "norvane://resource/", its type, "/" and its id, both encoded;
 * "?" and further facts may follow. Agents write such links into their answers.
 */
export interface ResourcePointer {
  /** "norvane", the scheme of another address, or "unknown" for a text that is no address. */
  scheme: string;
  type: string | null;
  /** The resource's id; the whole text where it names no resource. */
  id: string;
  raw: string;
  /** The app that shall open the resource. */
  hint: string | null;
  meta?: Readonly<Record<string, string | readonly string[]>>;
}

const RESOURCE_LINK =
  /^norvane(?:-[a-z-]+)?:\/\/resource\/(?<type>[^/?#]*)\/(?<id>[^?#]*)(?:\?(?<query>[^#]*))?/i;

/** Reads what a link names. Never fails: what can't be read stands whole in `id`. */
export function parseResourcePointer(link: string): ResourcePointer {
  const { type = "", id = "", query } = RESOURCE_LINK.exec(link)?.groups ?? {};
  const resource = { type: decoded(type).trim().toLowerCase(), id: decoded(id) };
  if (!resource.type || !resource.id)
    return { scheme: schemeOf(link), type: null, id: link, raw: link, hint: null };

  const facts = new URLSearchParams(query);
  const hint = facts.getAll("hint").find(Boolean) ?? null;
  facts.delete("hint");
  const meta = Object.fromEntries(
    [...new Set(facts.keys())].map((key) => {
      const values = facts.getAll(key);
      return [key, values.length > 1 ? values : values[0]!];
    }),
  );
  return { scheme: "norvane", ...resource, raw: link, hint, ...(facts.size > 0 && { meta }) };
}

/** The link that names a resource. */
export function serializeSelfFormat({
  type,
  id,
  hint,
  meta = {},
}: Pick<ResourcePointer, "type" | "id"> & Partial<Pick<ResourcePointer, "hint" | "meta">>): string {
  if (!id) throw new Error("serializeSelfFormat: pointer.id is required for self format");
  const facts = new URLSearchParams(hint ? { hint } : {});
  for (const [key, value] of Object.entries(meta))
    for (const entry of [value].flat()) facts.append(key, String(entry));
  const query = facts.size > 0 ? `?${facts}` : "";
  return `norvane://resource/${encodeURIComponent(type ?? "")}/${encodeName(id)}${query}`;
}

/** "norvane" also for the links of other builds. */
function schemeOf(link: string): string {
  const scheme = URL.parse(link)?.protocol.slice(0, -1) ?? "unknown";
  return /^norvane(-|$)/.test(scheme) ? "norvane" : scheme;
}
