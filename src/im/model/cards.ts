import { CODEX_SESSION, type MessageCard } from "#protocol/api/im.ts";
import { RESOURCE_ALIASES } from "#protocol/api/resource.ts";
import type { OrganizationMember } from "#src/accounts/memberApi.ts";

export type IMCardParseResult =
  | { kind: "supported"; card: MessageCard }
  /** The card is of a newer version of Norvane. */
  | { kind: "unsupported"; type: string }
  | { kind: "invalid"; type: string };

/** What each card can't do without. */
const REQUIRED: Record<string, readonly string[] | undefined> = {
  space: [],
  agent_space: [],
  table: [],
  document: [],
  contact: ["user_id"],
  handoff: ["handoff_id"],
  prompt: ["prompt_text"],
  codex_session: ["codex_session_id", "codex_session_name"],
  session_share: ["share_id"],
  session_share_v2: ["object_id"],
  session_continuation: ["object_id"],
};

const SCHEMA_VERSION = 1;

/** A card from what a message holds; nothing for what is none. */
export function parseIMCard(payload: unknown): IMCardParseResult | undefined {
  if (typeof payload !== "object" || payload === null) return undefined;
  const card = payload as MessageCard;
  const { type, schema_version: version } = card;
  if (typeof type !== "string" || !type) return undefined;
  const required = Object.hasOwn(REQUIRED, type) ? REQUIRED[type] : undefined;
  const isNewer = typeof version === "number" && version !== SCHEMA_VERSION;
  if (!required || isNewer) return { kind: "unsupported", type };
  const isComplete = required.every((field) => typeof card[field] === "string" && card[field].trim());
  return isComplete ? { kind: "supported", card } : { kind: "invalid", type };
}

/** The card of a document or the like; nothing for what conversations have no card for. */
export function resourceCard(type: string, id: string, name: string): MessageCard | undefined {
  const kind = RESOURCE_ALIASES[type] ?? type;
  const cardType = kind === "kivdata" ? "table" : kind === "kivdoc" ? "document" : undefined;
  return cardType && { type: cardType, schema_version: SCHEMA_VERSION, resource_id: id, name };
}

export const contactCard = ({ user_id, user }: OrganizationMember): MessageCard => ({
  type: "contact",
  schema_version: SCHEMA_VERSION,
  user_id,
  name: user.nickname || user.username || "",
  username: user.username ?? "",
});

export const codexSessionCard = (id: string, name: string): MessageCard => ({
  type: CODEX_SESSION,
  schema_version: SCHEMA_VERSION,
  codex_session_id: id,
  codex_session_name: name,
  name,
});

/** The card of a prompt, named by its first line. */
export const promptCard = (prompt: string): MessageCard => ({
  type: "prompt",
  schema_version: SCHEMA_VERSION,
  prompt_text: prompt,
  name: prompt.trim().split("\n", 1)[0]!.trim(),
});
