import type { DocumentNode } from "../docs/nodes.ts";
import type {
  CommentAttachment,
  CommentRecord,
  CreateCommentRequest,
  MentionCandidateRecord,
} from "./comment.ts";
import type { FailureReason } from "./envelope.ts";
import { get, patch, path, post, remove } from "./path.ts";
import type { ResourceRole } from "./resource.ts";

/**
 * Written documents. Their text is edited together over a connection of its own (`protocol/collab.ts`); these are for
 * everything beside it, and for saving while that connection is closed. Trash, folders and sharing are those of all
 * resources.
 */
export const DOCUMENT = {
  CREATE: post<DocumentAnswer, CreateDocumentRequest>`/kivdoc/documents`,
  /** A document; with `content: 0` without its text, for whoever has that from the live connection. */
  DETAIL: (documentId: string) => get<DocumentDetail, { content?: 0 }>`/kivdoc/documents/${documentId}`,
  /** Field by field, so that it never conflicts with what others change. */
  UPDATE: (documentId: string) =>
    patch<DocumentAnswer, UpdateDocumentRequest>`/kivdoc/documents/${documentId}`,
  /**
   * Saves the text, up to 20 MB. Refused with `VERSION_CONFLICT` (409) when somebody has written since `base_version`.
   */
  SAVE_CONTENT: (documentId: string) =>
    post<DocumentAnswer, SaveDocumentContentRequest>`/kivdoc/documents/${documentId}/content`,
  /** What can't be saved any more, kept in the history. */
  CREATE_RECOVERY_DRAFT: (documentId: string) =>
    post<{ id: string }, RecoveryDraftRequest>`/kivdoc/documents/${documentId}/recovery-drafts`,
  /** A document as agents read it, with the names of what they can change in it. */
  MARKDOWN: (documentId: string) =>
    get<{ title: string; markdown: string }>`/kivdoc/documents/${documentId}/markdown`,
  /** Changes a document's text as it is at that moment; for agents. */
  EDIT: (documentId: string) =>
    post<EditDocumentAnswer, EditDocumentRequest>`/kivdoc/documents/${documentId}/edits`,

  IMAGE_ASSET: (documentId: string, fileId: string) =>
    get<DocumentAssetAddress>`/kivdoc/documents/${documentId}/image-assets/${fileId}`,
  /** Answers the bytes of an HTML page that stands in a document. */
  HTML_ARTIFACT: (documentId: string, fileId: string) =>
    path`/kivdoc/documents/${documentId}/html-artifacts/${fileId}`,
  HTML_BLOCK_BROWSER_LINK: (documentId: string, blockId: string) =>
    get<
      HtmlBlockBrowserLink,
      { file_id?: string }
    >`/kivdoc/documents/${documentId}/html-blocks/${blockId}/browser-link`,

  /** Exports a document, and answers the file; `?format=docx` or `pdf`. */
  EXPORT: (documentId: string) => path`/kivdoc/documents/${documentId}/export`,
  TEXT_EXPORT: (documentId: string) =>
    get<TextExport, { format: TextExportFormat }>`/kivdoc/documents/${documentId}/text-export`,
} as const;

export const DOCUMENT_IMPORT = {
  CREATE_JOB: post<{ job: ImportJobRecord }, CreateImportJobRequest>`/kivdoc/import/jobs`,
  JOB: (jobId: string) => get<{ job: ImportJobRecord }>`/kivdoc/import/jobs/${jobId}`,
  JOB_RESULT: (jobId: string) => get<{ job: ImportJobResultRecord }>`/kivdoc/import/jobs/${jobId}/result`,
  /** Makes a document of a file at once; the file itself is the body. */
  FILE: post<ImportedDocument>`/kivdoc/import/files`,
  /** The text of a file for agents that only read it: no document is made. */
  TEXT: post<FileText>`/kivdoc/import/text`,
  MARKDOWN: post<ImportedMarkdown, { organization_id: string; markdown: string }>`/kivdoc/import/markdown`,
  /** The document that was made of this source before, if it still exists; one in the trash only without any other. */
  IMPORTED: get<DocumentAnswer | null, { organization_id: string; source_key: string }>`/kivdoc/imported`,
} as const;

/** Comments on documents. Whoever may read a document may comment on it. */
export const DOCUMENT_COMMENT = {
  THREADS: (documentId: string) => get<CommentThreadList>`/kivdoc/documents/${documentId}/comment-threads`,
  CREATE_THREAD: (documentId: string) =>
    post<
      { thread: CommentThreadRecord },
      CreateCommentThreadRequest
    >`/kivdoc/documents/${documentId}/comment-threads`,
  UPDATE_THREAD: (documentId: string, threadId: string) =>
    patch<
      { thread: CommentThreadRecord },
      UpdateCommentThreadRequest
    >`/kivdoc/documents/${documentId}/comment-threads/${threadId}`,
  DELETE_THREAD: (documentId: string, threadId: string) =>
    remove`/kivdoc/documents/${documentId}/comment-threads/${threadId}`,
  ADD_MESSAGE: (documentId: string, threadId: string) =>
    post<
      { message: CommentMessage },
      AddCommentMessageRequest
    >`/kivdoc/documents/${documentId}/comment-threads/${threadId}/messages`,
  UPDATE_MESSAGE: (documentId: string, threadId: string, messageId: string) =>
    patch<
      { message: CommentMessage },
      Pick<CreateCommentRequest, "body" | "mention_user_ids">
    >`/kivdoc/documents/${documentId}/comment-threads/${threadId}/messages/${messageId}`,
  DELETE_MESSAGE: (documentId: string, threadId: string, messageId: string) =>
    remove`/kivdoc/documents/${documentId}/comment-threads/${threadId}/messages/${messageId}`,

  PRESIGN_ATTACHMENT: (documentId: string) =>
    post<
      CommentAttachmentUpload,
      { file_name: string; content_type: string; file_size: number }
    >`/kivdoc/documents/${documentId}/comment-attachments/presign-upload`,
  CONFIRM_ATTACHMENT: (documentId: string) =>
    post<
      { attachment: CommentAttachment },
      { upload_token: string }
    >`/kivdoc/documents/${documentId}/comment-attachments/confirm-upload`,
  /** A fresh address. */
  ATTACHMENT: (documentId: string, fileId: string) =>
    get<{ preview_url: string }>`/kivdoc/documents/${documentId}/comment-attachments/${fileId}`,

  /** Everybody in the organisation; those who may read the document come first. */
  MENTION_CANDIDATES: (documentId: string) =>
    get<
      { candidates: MentionCandidateRecord[] },
      { q?: string; limit?: number }
    >`/kivdoc/documents/${documentId}/comment-mention-candidates`,

  /** The threads on the document as a whole, as a flat list. */
  SIMPLE_LIST: (documentId: string) =>
    get<{ comments: CommentRecord[] }>`/kivdoc/documents/${documentId}/comments`,
  CREATE_SIMPLE: (documentId: string) =>
    post<{ comment: CommentRecord }, CreateCommentRequest>`/kivdoc/documents/${documentId}/comments`,
  DELETE_SIMPLE: (documentId: string, commentId: string) =>
    remove`/kivdoc/documents/${documentId}/comments/${commentId}`,
} as const;

// ---- The document

export interface DocumentRecord {
  id: string;
  organization_id: string;
  /** The document's space; null in somebody's Drive. */
  space_id: string | null;
  owner_id: string;
  title: string;
  icon: string;
  /** A stored file's id or an address; "" without one. */
  cover_image: string;
  /** Which part of the cover shows, in percent from its top. */
  cover_position: number;
  properties: Record<string, unknown>;
  tags: string[];
  /** Whether the document is archived; then nobody writes in it. */
  status: DocumentStatus;
  /** Whoever was told a version finds by it whether anybody has written since. */
  latest_version: number;
  created_at: string;
  updated_at: string;
  trashed_at: string | null;
  /** The role of whoever asks. */
  role: ResourceRole;
  can_manage: boolean;
}

export type DocumentStatus = "active" | "archived";

export interface DocumentAnswer {
  document: DocumentRecord;
}

export interface DocumentDetail extends DocumentAnswer {
  /** What stands in the document; missing when it wasn't asked for. */
  content?: DocumentContentRecord;
  latest_revision?: DocumentRevisionRecord;
  /** Addresses of its pictures, the cover among them, by file id: no picture needs a request of its own. */
  assets: Record<string, DocumentAsset>;
}

interface DocumentContentRecord {
  description_json: DocumentNode;
  description_markdown: string;
  description_plaintext: string;
}

interface DocumentRevisionRecord {
  version: number;
  content_pm_json: DocumentNode;
  content_markdown: string;
  content_plaintext: string;
}

export interface DocumentAsset {
  url: string;
  /** The width of the picture itself, so that its place is kept free; null when nobody knows. */
  width: number | null;
  height: number | null;
}

export interface DocumentAssetAddress extends DocumentAsset {
  /** For how many seconds the address holds. */
  expires_in: number;
}

/** A new document. Its text comes as one of `pm_json`, `markdown` and `plaintext`; the first that is given counts. */
export interface CreateDocumentRequest {
  organization_id: string;
  space_id?: string | null;
  collection_id?: string | null;
  /** The page below which it stands in the tree. */
  parent_id?: string | null;
  title: string;
  pm_json?: DocumentNode;
  markdown?: string;
  plaintext?: string;
  /** What the document was made of, so that a second import finds it. */
  import_source_key?: string;
  /** What people said about the document in another program. */
  comments?: ImportedThread[];
}

/** Said by people who may not be here, so that each message names who and when. */
export interface ImportedThread extends Pick<CommentThreadRecord, "scope" | "anchor" | "selected_text"> {
  messages: string[];
  is_resolved: boolean;
}

/** Changes of a document. What is missing stays as it is. */
export type UpdateDocumentRequest = Partial<
  Pick<DocumentRecord, "title" | "icon" | "cover_image" | "cover_position" | "properties" | "tags" | "status">
>;

export interface SaveDocumentContentRequest {
  base_version: number | null;
  base_updated_at: string | null;
  title?: string;
  content_pm_json: DocumentNode;
  content_markdown: string;
  content_plaintext: string;
}

export type RecoveryDraftRequest = Omit<SaveDocumentContentRequest, "base_updated_at" | "title">;

/**
 * Either replaces words of its Markdown, each of which has to occur once, or adds blocks. A trial is refused where that
 * would be, and changes nothing.
 */
export type EditDocumentRequest = (
  | { edits: { old_text: string; new_text: string; replace_all?: boolean }[] }
  | { append: string; after_block_id?: string }
) & { is_trial?: boolean };

export interface EditDocumentAnswer extends DocumentAnswer {
  changed_block_ids: string[];
}

export interface HtmlBlockBrowserLink {
  document_id: string;
  block_id: string;
  share_id: string | null;
  file_id_hint: string | null;
}

// ---- In and out

export type FileExportFormat = "docx" | "pdf";
export type TextExportFormat = "markdown" | "html" | "txt";

export interface TextExport {
  content: string;
  mime_type: string;
  filename: string;
}

export interface CreateImportJobRequest {
  organization_id: string;
  space_id: string | null;
  /** The uploaded file. */
  file_record_id: string;
}

/** What stands in the address beside the file. */
export type ImportFileQuery = { organization_id: string; space_id?: string; name: string };

export interface FileText {
  /** The file's text, with its comments at the end. */
  markdown: string;
  /** How many pictures the text lacks. They and what stood above and below the text of each page are left out. */
  pictures: number;
  has_left_margins: boolean;
}

export interface ImportedDocument extends DocumentAnswer {
  skipped_images: number;
  /** What stood above and below the text of each page. */
  skipped_margins: boolean;
}

export type ImportJobStatus =
  | "queued"
  | "running"
  | "ready"
  /** The document can be read, but something was left out of it. */
  | "partial_ready"
  | "failed"
  | "interrupted"
  | "cancelled";

export interface ImportJobRecord extends FailureReason {
  id: string;
  status: ImportJobStatus;
  error_message: string | null;
}

export interface ImportJobResultRecord extends ImportJobRecord {
  total_pages?: number;
  result_payload:
    | {
        pm_json: DocumentNode;
        markdown: string;
        plaintext: string;
        title: string;
        total_pages?: number;
        skipped_images: number;
        /** Whether what stands in the pages' margins was left out; results of older jobs don't say so. */
        skipped_margins?: boolean;
        uploaded_images: number;
        comments: ImportedThread[];
        omitted?: undefined;
      }
    | { omitted: true; reason?: string };
}

export interface ImportedMarkdown {
  markdown: string;
  plaintext: string;
  pm_json: DocumentNode;
  skipped_images: number;
}

// ---- Comments

export type CommentScope = "document" | "text_range" | "block";

/** Where in the document a thread stands. Kept as it was sent: each window finds the place by itself. */
export interface CommentAnchor {
  version?: 1;
  /** The ids of the blocks in the order of the document; exactly one for a block. */
  block_ids?: string[];
  block_type?: string;
  selected_text?: string;
  /** Characters into the first block's text, and into the last one's. */
  start_offset?: number;
  end_offset?: number;
  prefix_text?: string;
  suffix_text?: string;
  /** A node within a block: its place behind the block's start, its size, and its own id if it has one. */
  node_offset?: number;
  node_size?: number;
  node_id?: string;
  /** The place in the shared document. */
  yjs_from?: string;
  yjs_to?: string;
}

export interface CommentThreadList {
  threads: CommentThreadRecord[];
  capabilities: "comment_threads"[];
}

export interface CommentThreadRecord {
  id: string;
  document_id: string;
  scope: CommentScope;
  status: "open" | "resolved";
  anchor: CommentAnchor;
  anchor_status: "attached" | "orphaned" | "detached" | "none";
  selected_text: string;
  created_by_user_id: string | null;
  resolved_by_user_id: string | null;
  resolved_at: string | null;
  created_at: string;
  updated_at: string;
  messages: CommentMessage[];
}

export interface CommentMessage extends CommentRecord {
  kind: "root" | "reply";
}

export interface CommentAttachmentUpload {
  upload_url: string;
  upload_token: string;
  method: "PUT";
  headers: Record<string, string>;
  /** For how many seconds the address holds. */
  expires_in: number;
}

export type AddCommentMessageRequest = Omit<CreateCommentRequest, "parent_id">;

export interface CreateCommentThreadRequest extends AddCommentMessageRequest {
  /** "document" unless given. */
  scope?: CommentScope;
  anchor?: CommentAnchor;
  selected_text?: string;
}

export type UpdateCommentThreadRequest = Partial<
  Pick<CommentThreadRecord, "status" | "anchor" | "selected_text">
>;

// ---- What windows hear, on the document's topic

export const DOCUMENT_TOPIC_PREFIX = "doc.events";
export const documentTopic = (documentId: string) => `${DOCUMENT_TOPIC_PREFIX}.${documentId}`;

export const DOCUMENT_EVENT = {
  /** Somebody, or an agent, begins or ends writing. */
  EDITOR: "doc.events.editor",
  /** The text was stored. */
  SAVE: "doc.events.save",
  COMMENT: "doc.events.comment",
} as const;

export type DocumentEditorPayload = {
  editor_type: "agent" | "user";
  editor_id: string;
  editor_name: string;
  action: "start" | "stop";
};

export type DocumentSavePayload = {
  latest_version: number;
  updated_at: string;
  /** The version that a write from outside the editors made, such as an agent's. */
  metadata: { remote_apply_version?: number };
};

export type DocumentCommentPayload = {
  comment_id: string;
  action: "created" | "updated" | "deleted";
};
