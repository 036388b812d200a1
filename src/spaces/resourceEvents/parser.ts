import { RESOURCE_TOPIC_PREFIX, type GatewayMessage } from "#protocol/gateway.ts";
import { isRecord, strings, text } from "#src/bridge/values.ts";

/** A change of a resource. */
export interface ResourceEvent {
  type: string;
  resource_type: string;
  resource_id: string;
  /** The event's space; empty when it belongs to none. */
  space_id: string;
  organization_id: string | null;
  title?: string;
  /** The person who changed the resource. */
  user_id?: string;
  status?: string;
  preview?: string;
  context_item_id?: string;
  metadata?: Record<string, unknown>;
  updated_at?: string | null;
  pinned_at?: string | null;
  is_pinned?: boolean;
  collection_id?: string | null;
  /** The agent's run that did it, and its conversation. */
  run?: { id: string; session_id: string };
}

/** A change of folders, or of where items stand in them. */
export interface ResourceStructuralEvent {
  type: string;
  space_id: string;
  organization_id: string | null;
  collection_id?: string | null;
  collection_ids?: string[];
}

export type ResourceStreamEvent = { structural: ResourceStructuralEvent } | { resource: ResourceEvent };

interface StreamScope {
  scope: "space" | "organization" | "user";
  spaceId?: string | null | undefined;
  organizationId?: string | null | undefined;
}

const STRUCTURAL_TYPE =
  /^(collection_.*|section_.*|collections_reordered|sections_reordered|items_moved|items_reordered)$/s;

/** The kinds of events of which their own screens tell; on the shared topics they would come twice. */
const TOLD_ON_USER_TOPIC: readonly unknown[] = ["kivdoc", "kivdata", "kivfiles"];

/** What an envelope of a resource topic says; nothing when it says nothing to this scope. */
export function parseResourceStreamEvent(
  message: GatewayMessage,
  { scope, spaceId, organizationId: currentOrganizationId }: StreamScope,
): ResourceStreamEvent | undefined {
  const body: unknown = isRecord(message.payload) ? message.payload : message;
  if (!isRecord(body)) return undefined;
  const type = text(body["type"]) ?? message.type;
  const eventSpaceId = text(body["space_id"]);
  const eventOrganizationId = text(body["organization_id"]) ?? text(message.organization_id);

  const isElsewhere =
    scope === "space"
      ? Boolean(spaceId) && eventSpaceId !== spaceId
      : Boolean(eventOrganizationId && currentOrganizationId) &&
        eventOrganizationId !== currentOrganizationId;
  if (isElsewhere) return undefined;

  const common = {
    type,
    space_id: eventSpaceId ?? spaceId ?? "",
    organization_id: eventOrganizationId ?? null,
  };
  // folders of a space are told on its own topic, those of a person's Drive on theirs
  if (STRUCTURAL_TYPE.test(type))
    return scope === "user" && eventSpaceId
      ? undefined
      : { structural: { ...common, ...readStructure(body) } };

  const isResourceEvent = type.startsWith("resource_");
  if (!isResourceEvent && !message.type.startsWith(RESOURCE_TOPIC_PREFIX)) return undefined;
  if (scope !== "user" && isResourceEvent && TOLD_ON_USER_TOPIC.includes(body["resource_type"]))
    return undefined;
  const { resource_type, resource_id } = body;
  if (typeof resource_type !== "string" || typeof resource_id !== "string") return undefined;
  return { resource: { ...common, resource_type, resource_id, ...readDetails(body) } };
}

function readStructure({ collection_id, collection_ids }: Record<string, unknown>) {
  return {
    ...(isTextOrNull(collection_id) && { collection_id }),
    ...(Array.isArray(collection_ids) && { collection_ids: strings(collection_ids) }),
  };
}

const DETAILS: Readonly<Record<string, (value: unknown) => boolean>> = {
  title: isText,
  user_id: isText,
  status: isText,
  preview: isText,
  context_item_id: isText,
  metadata: isRecord,
  updated_at: isTextOrNull,
  pinned_at: isTextOrNull,
  is_pinned: (value) => typeof value === "boolean",
  collection_id: isTextOrNull,
  run: (value) => isRecord(value) && isText(value["id"]) && isText(value["session_id"]),
};

/** A field of another kind than expected is left out. */
function readDetails(body: Record<string, unknown>): Partial<ResourceEvent> {
  const fitting = Object.entries(DETAILS).filter(([name, fits]) => fits(body[name]));
  return Object.fromEntries(fitting.map(([name]) => [name, body[name]]));
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

function isTextOrNull(value: unknown): value is string | null {
  return value === null || isText(value);
}
