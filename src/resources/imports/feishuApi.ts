/*
 * Gathers the requests about Feishu in one object, where each function builds its route from
 * FEISHU and hands it to apiService. The type FeishuApi is derived from that object, so code such
 * as createFeishuBrowse can ask for a few of these functions and be given fakes in tests.
 */
import {
  FEISHU,
  type FeishuDocumentChoice,
  type FeishuImportRequest,
  type FeishuTableChoice,
} from "#protocol/api/feishu.ts";
import { apiService } from "#src/services/api.ts";

/** What the server does with somebody's Feishu. */
export const feishuApi = {
  getFeishuDriveRoot: (organizationId: string) => apiService.call(FEISHU.DRIVE_ROOT(organizationId)),
  listFeishuDriveFolder: (organizationId: string, folderToken: string) =>
    apiService.call(FEISHU.DRIVE_FOLDER(organizationId, folderToken)),
  listFeishuWikiSpaces: (organizationId: string) => apiService.call(FEISHU.WIKI_SPACES(organizationId)),
  // Without a parent token this lists the top of a wiki space; with one, what lies below that
  // node.
  listFeishuWikiNodes: (organizationId: string, spaceId: string, parent_node_token?: string) =>
    apiService.call(FEISHU.WIKI_NODES(organizationId, spaceId), { query: { parent_node_token } }),
  // Unwraps the list of tables, whereas callers of the folder and wiki requests read `items` from
  // the answer themselves.
  listFeishuBitableTables: async (organizationId: string, appToken: string) =>
    (await apiService.call(FEISHU.TABLES(organizationId, appToken))).tables,
  scanFeishuRelations: (organization_id: string, tables: FeishuTableChoice[]) =>
    apiService.call(FEISHU.SCAN_RELATIONS, { body: { organization_id, tables } }),

  createFeishuImportTask: (body: FeishuImportRequest) => apiService.call(FEISHU.IMPORT, { body }),
  getFeishuImportTask: (taskId: string) => apiService.call(FEISHU.TASK(taskId)),
  listFeishuImportTasks: async () => (await apiService.call(FEISHU.TASKS)).tasks,
  skipFeishuImportTable: (taskId: string, body: FeishuTableChoice) =>
    apiService.call(FEISHU.SKIP_TABLE(taskId), { body }),
  cancelFeishuImport: (taskId: string, body: FeishuTableChoice | FeishuDocumentChoice) =>
    apiService.call(FEISHU.CANCEL(taskId), { body }),
};

export type FeishuApi = typeof feishuApi;
