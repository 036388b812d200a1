import type { MessageMetadata } from "./api/im.ts";
import { RESOURCE_ALIASES, resourceAddress } from "./api/resource.ts";
import { text } from "./values.ts";

/** Names what a message brings besides its words, for agents. Documents and tables they can look up by it. */
export function broughtAlong({
  file_name,
  card,
}: Pick<Partial<MessageMetadata>, "file_name" | "card">): string {
  const name = file_name ?? text(card?.["name"]) ?? text(card?.["title"]);
  if (!name) return "";
  const type = card && RESOURCE_ALIASES[card.type];
  const id = text(card?.["resource_id"]);
  return type && id ? `[${name}](${resourceAddress(type, id)})` : `[${name}]`;
}
