import type { ContextItem } from "#protocol/api/resource.ts";
import { text } from "#src/bridge/values.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import type { OpenTab } from "#src/shell/useSpaceContextTabsStore.ts";

export type ListedResource = Pick<
  ContextItem,
  "id" | "item_type" | "resource_id" | "title" | "organization_id" | "space_id" | "metadata"
>;

/** The tab that shows it. A file is known by its entry there, which says by itself who may see it. */
export function tabOfResource(resource: ListedResource): OpenTab {
  const { id, item_type, resource_id, title, organization_id, space_id, metadata } = resource;
  const type = contextRegistry.normalizeBackendType(item_type);
  if (type === "file") {
    const host = space_id ? { space_id } : { organization_id };
    return { type, id, title, meta: { resource_id, ...host } };
  }
  const icon = text(metadata["icon"]);
  const meta = {
    organizationId: organization_id,
    ...(space_id && { spaceId: space_id }),
    ...(icon && { icon }),
  };
  return { type, id: resource_id, title, meta };
}
