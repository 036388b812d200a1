/*
 * Walks through any nested value, stores each base64 data URL of an image, video or sound as a
 * file of the project, and returns the value with references in their place, along with the new
 * file ids.
 */
import { ASSET_PREFIX } from "#protocol/docs/nodes.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { FILE_CONTEXT, findProject } from "../schema.ts";

const DATA = /^data:(image\/[\w.+-]+|video\/[\w.+-]+|audio\/[\w.+-]+);base64,/;

/** Pictures, films and sounds that an agent sends within its pages become files of the deck. */
export async function storeGiven<Given>(
  backend: Backend,
  who: Actor,
  projectId: string,
  given: Given,
): Promise<{ stored: Given; fileIds: string[] }> {
  const { organization_id } = findProject(backend.db, projectId)!;
  const files = new Map<string, string>();
  const fileIds = new Array<string>();
  // Values are visited one after another, so a picture that occurs twice is already in the map the
  // second time and is stored once.
  const look = async (value: unknown): Promise<void> => {
    if (typeof value === "object" && value) for (const each of Object.values(value)) await look(each);
    if (typeof value !== "string" || files.has(value)) return;
    const [head, content_type] = DATA.exec(value) ?? [];
    if (!head || !content_type) return;
    const content = Buffer.from(value.slice(head.length), "base64");
    // "image/png" gives "image.png", and "image/svg+xml" gives "image.svg".
    const name = `${content_type.split("/")[0]}.${content_type.split("/")[1]!.replace("svg+xml", "svg")}`;
    const file = { name, content_type, content, organization_id, user_id: who.userId };
    const { file_id } = await backend.storage.add(file, FILE_CONTEXT, projectId);
    files.set(value, ASSET_PREFIX + file_id);
    fileIds.push(file_id);
  };
  await look(given);
  if (files.size === 0) return { stored: given, fileIds };
  // The copy is made through JSON, so the given value itself stays unchanged; strings without a
  // stored file pass through.
  const stored = JSON.parse(
    JSON.stringify(given, (_, value: unknown) => (typeof value === "string" && files.get(value)) || value),
  ) as Given;
  return { stored, fileIds };
}
