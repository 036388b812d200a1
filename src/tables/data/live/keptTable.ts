/*
 * Rebuilds a table from this computer alone, joining the kept structure with the kept updates of
 * its document. Without a structure, a signed-in user or any updates it gives undefined. joinLive
 * answers pages, statistics and searches from the result until the server has answered.
 */
import { applyUpdate, Doc } from "yjs";
import { sharedName } from "#protocol/collab.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { readCopyOf } from "#src/realtime/collabCopies.ts";
import type { TableStructure } from "../server.ts";
import { readStructure } from "./keptStructures.ts";
import { sceneTexts } from "./liveLink.ts";
import { createLiveTable, type LiveTable } from "./liveTable.ts";

/** What this computer has of a table that people edit together: its records as they stood here last. */
export async function openKeptTable(
  tableId: string,
): Promise<(TableStructure & { records: LiveTable }) | undefined> {
  const structure = await readStructure(tableId);
  const { user } = useAuthStore.getState();
  if (!structure || !user) return undefined;
  const { table, fields, views } = structure;
  const copy = await readCopyOf(sharedName(table.organization_id, "table", tableId), user.id);
  if (!copy || copy.updates.length === 0) return undefined;
  const document = new Doc();
  document.transact(() => copy.updates.forEach((update) => applyUpdate(document, update)));
  const records = createLiveTable(document, table.latest_version, {
    ...sceneTexts(),
    tableId,
    userId: user.id,
    // Fields and views stay as they were kept, since this document has no connection that could
    // bring newer ones.
    fields: () => fields,
    views: () => views,
    files: undefined,
    onChange: () => undefined,
  });
  return { ...structure, records };
}
