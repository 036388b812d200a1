import {
  type BulkAnswer,
  type BulkCreateRequest,
  type BulkDeleteRequest,
  type BulkUpdateRequest,
  type CollabAuthPreflight,
  type ConversionPreview,
  type ConversionResult,
  type ConvertFieldRequest,
  type CreateFieldRequest,
  type CreateViewRequest,
  FIELD,
  type FieldList,
  type MoveRecordsRequest,
  type PreviewConversionRequest,
  RECORD,
  type RecordList,
  type RecordListQuery,
  type SearchHit,
  type SearchRecordsRequest,
  type SearchTotal,
  TABLE,
  TABLE_EVENT,
  type TableDeltaPayload,
  type UndoAnswer,
  type UndoStacks,
  UNDO_REDO,
  type UpdateFieldRequest,
  type UpdateViewRequest,
  VIEW,
  type ViewRecordsQuery,
  type ViewRecordsResponse,
  type ViewStatistics,
  type ViewStatisticsRequest,
  tableTopic,
} from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { ColumnMeta, TableField, TableInfo, TableRecord, TableView } from "#protocol/tables/model.ts";
import { useGatewayStatusStore } from "#src/realtime/gatewayStatus.ts";
import { subscribeGatewayTopic } from "#src/realtime/topics.ts";
import { apiService } from "#src/services/api.ts";
import type { LostCell, OwnPlace, PeerCursor } from "./types.ts";

/** What a session asks of the server of its table. Tests and the bench page have one in memory. */
export interface TableServer {
  info(): Promise<TableInfo>;
  fields(): Promise<FieldList>;
  createField(field: Omit<CreateFieldRequest, "table_id">): Promise<TableField>;
  updateField(fieldId: string, changes: UpdateFieldRequest): Promise<TableField>;
  /** What would become of the field's cells with another type. */
  previewConversion(fieldId: string, request: PreviewConversionRequest): Promise<ConversionPreview>;
  convertField(fieldId: string, request: ConvertFieldRequest): Promise<ConversionResult>;
  removeField(fieldId: string): Promise<void>;
  reorderFields(fieldIds: string[]): Promise<void>;

  views(): Promise<TableView[]>;
  createView(view: Omit<CreateViewRequest, "table_id">): Promise<TableView>;
  updateView(viewId: string, changes: UpdateViewRequest): Promise<TableView>;
  /** Changes how columns show, merged into what stands, field by field. */
  updateColumns(viewId: string, columns: Record<string, ColumnMeta>): Promise<TableView>;
  deleteView(viewId: string): Promise<void>;
  reorderViews(viewIds: string[]): Promise<void>;

  page(viewId: string, query: ViewRecordsQuery): Promise<ViewRecordsResponse>;
  statistics(viewId: string, request: ViewStatisticsRequest): Promise<ViewStatistics>;
  /** The cells that show some words, by their rows in a view. */
  search(request: SearchRecordsRequest): Promise<(SearchTotal | SearchHit)[]>;
  records(query: RecordListQuery): Promise<RecordList>;
  record(recordId: string): Promise<TableRecord>;
  create(request: Omit<BulkCreateRequest, "table_id">): Promise<BulkAnswer>;
  update(request: BulkUpdateRequest): Promise<BulkAnswer>;
  remove(request: BulkDeleteRequest): Promise<BulkAnswer>;
  move(request: Omit<MoveRecordsRequest, "table_id">): Promise<BulkAnswer>;

  undo(): Promise<UndoAnswer>;
  redo(): Promise<UndoAnswer>;
  undoStacks(): Promise<UndoStacks>;

  /** Tells a listener of changes until the returned function is called. */
  follow(listener: ServerListener): () => void;
  /** Whether and how people edit the table together. */
  preflight(): Promise<CollabAuthPreflight>;
  /** A request of its own has changed something that undo takes back. */
  noteStep?(): void;
  /** Whether the person looks at the table: one that is only held here shows nobody. */
  attend?(isThere: boolean): void;
  /** Shows others where the person is; null for nowhere. */
  showPlace?(place: OwnPlace | null): void;
  /** The person doesn't want to wait for the connection. */
  retry?(): void;
  /** Opens what this computer has of the table, which from then on answers what is read, until `info` does. */
  openKept?(): Promise<TableStructure | undefined>;
}

/** All of a table but its records. */
export interface TableStructure {
  table: TableInfo;
  fields: readonly TableField[];
  views: readonly TableView[];
}

export interface ServerListener {
  onRecords(change: TableDeltaPayload): void;
  onFields(): void;
  onViews(): void;
  /** Some events will never come. */
  onMissed(): void;
  onStatus(isOnline: boolean): void;
  /** Who else has the table open. */
  onPeople(people: readonly PeerCursor[]): void;
  /**
   * Called when somebody has said something about a record, or settled it. Null after a break, during which it may have
   * been any.
   */
  onComments(recordId: string | null): void;
  /** Something else answers from now on: what is held counts as older than whatever comes. */
  onReplaced(version: number): void;
  /** Told what the person wrote, and what doesn't stand there for this reason. */
  onLost(cells: readonly LostCell[], reason: string): void;
}

/** What a step tells that went back without the server. */
export const NOTHING_UNDONE = {
  action: null,
  operation_group_id: null,
  skipped: [],
  restorable_fields: [],
  unrestorable_fields: [],
};

/** A table may be readable only through the document that shows it: then each request names that one. */
export function createTableServer(tableId: string, parentDocumentId: string | null = null): TableServer {
  const inDocument = parentDocumentId
    ? { headers: { "X-Norvane-Parent-Document-Id": parentDocumentId } }
    : undefined;

  /** A step without an answer. It may have been done all the same: asked for again, it is the same step. */
  let unanswered: { step: string; id: string } | undefined;
  async function takeStep(step: "undo" | "redo", endpoint: ReturnType<typeof UNDO_REDO.UNDO>) {
    const id = unanswered?.step === step ? unanswered.id : newId();
    unanswered = { step, id };
    const answer = await apiService.call(endpoint, { body: { operation_group_id: id } });
    unanswered = undefined;
    return answer;
  }

  return {
    info: () => apiService.call(TABLE.DETAIL(tableId), inDocument),
    fields: () => apiService.call(FIELD.LIST(tableId), inDocument),
    createField: (field) => apiService.call(FIELD.CREATE, { body: { ...field, table_id: tableId } }),
    updateField: (id, body) => apiService.call(FIELD.UPDATE(id), { method: "PUT", body }),
    previewConversion: (id, body) => apiService.call(FIELD.PREVIEW_CONVERSION(id), { body }),
    convertField: (id, body) => apiService.call(FIELD.CONVERT(id), { method: "PUT", body }),
    removeField: async (id) => void (await apiService.call(FIELD.DELETE(id), { method: "DELETE" })),
    reorderFields: async (ids) =>
      void (await apiService.call(FIELD.REORDER(tableId), { body: { field_ids: ids } })),

    views: async () => (await apiService.call(VIEW.LIST(tableId), inDocument)).views,
    createView: (view) => apiService.call(VIEW.CREATE, { body: { ...view, table_id: tableId } }),
    updateView: (id, body) => apiService.call(VIEW.UPDATE(id), { method: "PATCH", body }),
    updateColumns: (id, columns) =>
      apiService.call(VIEW.COLUMN_META(id), { method: "PATCH", body: { column_meta: columns } }),
    deleteView: async (id) => void (await apiService.call(VIEW.DELETE(id), { method: "DELETE" })),
    reorderViews: async (ids) => {
      const orders = ids.map((id, order) => ({ view_id: id, order }));
      await apiService.call(VIEW.REORDER(tableId), { body: { view_orders: orders } });
    },

    page: (viewId, query) => apiService.call(VIEW.RECORDS(viewId), { body: query, ...inDocument }),
    statistics: (viewId, body) => apiService.call(VIEW.STATISTICS(viewId), { body, ...inDocument }),
    search: (body) => apiService.call(RECORD.SEARCH(tableId), { body, ...inDocument }),
    records: (query) => apiService.call(RECORD.LIST(tableId), { query, ...inDocument }),
    record: (id) => apiService.call(RECORD.DETAIL(id), inDocument),
    create: (body) => apiService.call(RECORD.BULK_CREATE, { body: { ...body, table_id: tableId } }),
    update: (body) => apiService.call(RECORD.BULK_UPDATE, { body }),
    remove: (body) => apiService.call(RECORD.BULK_DELETE, { body }),
    move: (body) => apiService.call(RECORD.MOVE, { body: { ...body, table_id: tableId } }),

    preflight: () => apiService.call(TABLE.COLLAB_AUTH(tableId), inDocument),
    undo: () => takeStep("undo", UNDO_REDO.UNDO(tableId)),
    redo: () => takeStep("redo", UNDO_REDO.REDO(tableId)),
    noteStep: () => void (unanswered = undefined),
    undoStacks: () => apiService.call(UNDO_REDO.STACKS(tableId)),

    follow(listener) {
      // a window that has just started reads the table before it hears what others do to it
      let isLate = useGatewayStatusStore.getState().status !== "ready";
      const end = subscribeGatewayTopic(tableTopic(tableId), {
        logPrefix: "Table",
        context: parentDocumentId ? { parent_document_id: parentDocumentId } : undefined,
        onEvent({ type, payload }) {
          if (type === TABLE_EVENT.DELTA) listener.onRecords(payload as unknown as TableDeltaPayload);
          else if (type === TABLE_EVENT.FIELD) listener.onFields();
          else if (type === TABLE_EVENT.VIEW) listener.onViews();
        },
        // nobody keeps these events for those who were away
        onReconnected: () => listener.onMissed(),
        onStatus(status) {
          listener.onStatus(status === "connected");
          if (status !== "connected" || !isLate) return;
          isLate = false;
          listener.onMissed();
        },
      });
      // a topic tells that it is heard again, not that it isn't any more
      const endStatus = useGatewayStatusStore.subscribe(
        ({ status }) => status !== "ready" && listener.onStatus(false),
      );
      return () => {
        end();
        endStatus();
      };
    },
  };
}
