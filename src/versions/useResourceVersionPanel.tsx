import { type ComponentType, type ReactNode, useMemo, useState } from "react";
import type { ResourceType } from "#protocol/api/resource.ts";
import { VERSION, type VersionRecord } from "#protocol/api/version.ts";
import { apiService } from "#src/services/api.ts";
import type { VersionPanelLabels } from "./versionLabels.ts";
import { VersionPanel } from "./versionPanel.tsx";
import type { VersionPreviewProps, VersionSource } from "./versionSource.ts";

export interface ResourceVersionPanelOptions {
  resourceType: ResourceType;
  resourceId: string;
  resourceName: string;
  labels?: VersionPanelLabels;
  /**
   * Whether the person may only read: then they find words of their own there that had no place, and change nothing.
   */
  isReadonly?: boolean;
  /** An old state stands there again. */
  onRestoreComplete?: () => void;
  /** Shows a version, or what changed with it. */
  DiffPreview: ComponentType<VersionPreviewProps>;
  footerNotice?: ReactNode;
  /** Shows the conversation that made a version, in place of going there. */
  onViewConversation?: (version: VersionRecord) => void;
  /** Whether somebody came for the history. */
  isWanted?: boolean;
}

/**
 * The history of a document or deck: `panel` stands beside the editor, in a positioned element that it covers, and is
 * there while it is open.
 */
export function useResourceVersionPanel({
  resourceType,
  resourceId,
  resourceName,
  isReadonly = false,
  onRestoreComplete,
  DiffPreview,
  isWanted = false,
  ...rest
}: ResourceVersionPanelOptions) {
  const [isOpen, setOpen] = useState(isWanted);
  const [wasWanted, setWasWanted] = useState(isWanted);
  if (isWanted !== wasWanted) {
    setWasWanted(isWanted);
    if (isWanted) setOpen(true);
  }
  const source = useMemo(
    () => sourceOf(resourceType, resourceId, isReadonly, DiffPreview),
    [resourceType, resourceId, isReadonly, DiffPreview],
  );
  const close = () => setOpen(false);
  return {
    isOpen,
    open: () => setOpen(true),
    close,
    /** Makes a version of what stands there now, and opens the history, where it can get a name. */
    async keep(): Promise<void> {
      await source.keep?.();
      setOpen(true);
    },
    panel: isOpen ? (
      <VersionPanel
        {...rest}
        source={source}
        name={resourceName}
        onClose={close}
        onRestored={onRestoreComplete}
      />
    ) : null,
  };
}

function sourceOf(
  resource_type: ResourceType,
  resource_id: string,
  isReadonly: boolean,
  Preview: VersionSource["Preview"],
): VersionSource {
  const resource = { resource_type, resource_id };
  const list: VersionSource["list"] = ({ named, cursor }) =>
    apiService.call(VERSION.LIST, {
      query: { ...resource, ...(named && { named }), cursor: cursor as number | null },
    });
  const reading = { key: `${resource_type}/${resource_id}`, list, Preview };
  if (isReadonly) return reading;
  return {
    ...reading,
    keep: () => apiService.call(VERSION.KEEP, { body: resource }),
    update: (versionId, body) => apiService.call(VERSION.UPDATE(versionId), { method: "PATCH", body }),
    restore: async (versionId) =>
      (await apiService.call(VERSION.RESTORE(versionId), { method: "POST" })).version,
  };
}
