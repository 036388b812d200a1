import type { FailureReason } from "./envelope.ts";
import { get, post, put, remove } from "./path.ts";

/** Documents and tables that somebody brings over from Feishu, called Lark outside China. */
export const FEISHU = {
  STATE: (organizationId: string) => get<FeishuState>`/integrations/feishu/organizations/${organizationId}`,
  /** Sets the organisation's app at Feishu; for owner and admins. */
  SET_APP: (organizationId: string) =>
    put<
      FeishuState,
      FeishuApp & { app_secret: string }
    >`/integrations/feishu/organizations/${organizationId}/app`,
  REMOVE_APP: (organizationId: string) => remove`/integrations/feishu/organizations/${organizationId}/app`,
  /**
   * Begins a sign-in, and answers the page on which the person lets Norvane read; `FEISHU_EVENT.SIGNED_IN` tells how it
   * went.
   */
  SIGN_IN: (organizationId: string) =>
    post<{ authorize_url: string }>`/integrations/feishu/organizations/${organizationId}/sign-in`,
  SIGN_OUT: (organizationId: string) => remove`/integrations/feishu/organizations/${organizationId}/sign-in`,

  DRIVE_ROOT: (organizationId: string) =>
    get<{ folder_token: string }>`/integrations/feishu/organizations/${organizationId}/drive`,
  DRIVE_FOLDER: (organizationId: string, folderToken: string) =>
    get<{
      items: FeishuListedNode[];
    }>`/integrations/feishu/organizations/${organizationId}/drive/${folderToken}`,
  WIKI_SPACES: (organizationId: string) =>
    get<{ items: FeishuListedNode[] }>`/integrations/feishu/organizations/${organizationId}/wiki`,
  WIKI_NODES: (organizationId: string, spaceId: string) =>
    get<
      { items: FeishuListedNode[] },
      { parent_node_token?: string | undefined }
    >`/integrations/feishu/organizations/${organizationId}/wiki/${spaceId}`,
  TABLES: (organizationId: string, appToken: string) =>
    get<{
      tables: FeishuTable[];
    }>`/integrations/feishu/organizations/${organizationId}/bitables/${appToken}/tables`,
  SCAN_RELATIONS: post<
    FeishuRelationPreview,
    { organization_id: string; tables: FeishuTableChoice[] }
  >`/integrations/feishu/relations`,

  /** The imports of whoever asks that wait or run, in their order. */
  TASKS: get<{ tasks: FeishuImportTask[] }>`/integrations/feishu/imports`,
  IMPORT: post<{ task_id: string }, FeishuImportRequest>`/integrations/feishu/imports`,
  TASK: (taskId: string) => get<FeishuImportTask>`/integrations/feishu/imports/${taskId}`,
  /** The table that is being read, of which nothing stays. */
  SKIP_TABLE: (taskId: string) => post<null, FeishuTableChoice>`/integrations/feishu/imports/${taskId}/skip`,
  /** What still waits: a table, or a document. */
  CANCEL: (taskId: string) =>
    post<null, FeishuTableChoice | FeishuDocumentChoice>`/integrations/feishu/imports/${taskId}/cancel`,
} as const;

/** The path of the backend to which Feishu sends people back, in their browser. */
export const FEISHU_RETURN_PATH = "/integrations/feishu/callback";

/** Told to the person who signs in, once they have come back from Feishu. */
export const FEISHU_EVENT = { SIGNED_IN: "feishu_signed_in" } as const;

export interface FeishuSignedInPayload {
  organization_id: string;
}

/** "feishu" serves China, "lark" everybody else. Apps and people of one don't exist in the other. */
export type FeishuRegion = "feishu" | "lark";

export interface FeishuApp {
  region: FeishuRegion;
  app_id: string;
}

export interface FeishuState {
  /** Norvane as Feishu knows it; null until an admin has entered it. */
  app: FeishuApp | null;
  is_signed_in: boolean;
  /** Where Feishu sends people back to; must stand among the redirect addresses of the app. */
  return_address: string;
  /** The rights that the app needs there. */
  scopes: string[];
}

export interface FeishuListedNode {
  id: string;
  name: string;
  /** What the node is: "folder", "wiki_space", "wiki_node", or what Feishu calls a file of its own. */
  node_kind: string;
  selectable: boolean;
  expandable: boolean;
  token: string | null;
  import_kind: FeishuImportKind | null;
  folder_token: string | null;
  space_id: string | null;
  node_token: string | null;
  has_child: boolean | null;
}

export type FeishuImportKind = "bitable" | "docx";

export interface FeishuTable {
  table_id: string;
  name: string;
}

export interface FeishuTableChoice {
  app_token: string;
  table_id: string;
  name?: string | undefined;
}

export interface FeishuDocumentChoice {
  doc_token: string;
  name?: string | undefined;
}

export interface FeishuRelationPreview {
  tables: FeishuTableChoice[];
  relations: FeishuRelation[];
}

interface FeishuRelation {
  app_token: string;
  table_id: string;
  field_name: string;
  target_table_id: string;
  /** False for a table that isn't among the chosen ones: links to it can't come along. */
  is_chosen: boolean;
}

export interface FeishuImportRequest {
  organization_id: string;
  space_id: string | null;
  collection_id: string | null;
  tables: FeishuTableChoice[];
  documents: FeishuDocumentChoice[];
  include_attachments: boolean;
}

/** Tables with their records, fields that link them, the links, attachments, then documents. */
type FeishuImportPhase = "phase_a" | "phase_b" | "phase_c" | "phase_d" | "docs" | "done";

export interface FeishuImportTask {
  id: string;
  status: "queued" | "running" | "done" | "failed";
  /** Why the whole import ended, in words. */
  error: string | null;
  /** What was asked for; null once the import is over. */
  request: FeishuImportRequest | null;
  /** How the import ended; null when Norvane was closed before the end. */
  result: FeishuImportResult | null;
}

/** Why one of the things asked for could not be brought over. */
export interface FeishuFailure extends FailureReason {
  error: string;
}

export interface FeishuImportResult {
  phase: FeishuImportPhase;
  created_tables: (FeishuTableChoice & { id: string })[];
  failed_tables: (FeishuTableChoice & FeishuFailure)[];
  created_documents: (FeishuDocumentChoice & { id: string })[];
  failed_documents: (FeishuDocumentChoice & FeishuFailure)[];
  skipped_tables: FeishuTableChoice[];
  cancelled_tables: FeishuTableChoice[];
  cancelled_documents: FeishuDocumentChoice[];
  /** How many pictures and attachments Feishu didn't hand over. */
  missing_files: number;
  /** Whether the folder or space was deleted or closed meanwhile: what came later stands outside of it. */
  is_misplaced: boolean;
}
