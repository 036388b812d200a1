import { DOCUMENT_EVENT, type DocumentRecord, documentTopic } from "#protocol/api/document.ts";
import type { DocumentEditorPayload, DocumentSavePayload } from "#protocol/api/document.ts";
import { type GatewayMessage, RESOURCE_TOPIC } from "#protocol/gateway.ts";
import { strings } from "#src/bridge/values.ts";
import { subscribeGatewayTopic } from "#src/realtime/topics.ts";
import { accounts } from "#src/services/accountsPort.ts";
import i18n from "#src/services/i18n.ts";
import { parseResourceStreamEvent, type ResourceEvent } from "#src/spaces/resourceEvents.ts";
import type { Participant } from "./state.ts";

interface Listeners {
  /** Told who the server names as writing: agents, which have no connection of their own. */
  onEditors(editors: readonly Participant[]): void;
  onSaved(save: DocumentSavePayload): void;
  onResource(event: ResourceEvent): void;
  /** Called when something may have happened without a word. */
  onMissed(): void;
}

/** What the server tells of a document beside its text, until the returned function is called. */
export function followEvents(documentId: string, listeners: Listeners): () => void {
  let editors: readonly Participant[] = [];
  const showEditors = (next: typeof editors) => {
    if (next !== editors) listeners.onEditors((editors = next));
  };
  const userId = accounts().userId();
  const endings = [
    subscribeGatewayTopic(documentTopic(documentId), {
      onEvent({ type, payload }: GatewayMessage) {
        if (type === DOCUMENT_EVENT.EDITOR)
          showEditors(afterEditorEvent(editors, payload as unknown as DocumentEditorPayload));
        if (type === DOCUMENT_EVENT.SAVE) listeners.onSaved(payload as unknown as DocumentSavePayload);
      },
      onReconnected({ complete }) {
        if (complete) return;
        showEditors([]);
        listeners.onMissed();
      },
    }),
    userId &&
      subscribeGatewayTopic(RESOURCE_TOPIC.user(userId), {
        onEvent(message) {
          const event = parseResourceStreamEvent(message, { scope: "user" });
          if (event && "resource" in event && event.resource.resource_id === documentId)
            listeners.onResource(event.resource);
        },
      }),
  ];
  return () => {
    for (const end of endings) if (end) end();
  };
}

/** Who edits the document after this event; the same list when it changes nothing in that. */
export function afterEditorEvent(
  editors: readonly Participant[],
  { editor_type, editor_id: id = "", editor_name, action }: Partial<DocumentEditorPayload>,
): readonly Participant[] {
  const isThere = editors.some((editor) => editor.id === id);
  if (action === "stop") return isThere ? editors.filter((editor) => editor.id !== id) : editors;
  if (action !== "start" || isThere) return editors;
  const isAgent = editor_type === "agent";
  const name = isAgent ? i18n.t("kivdoc:agentName", "AI") : i18n.t("kivdoc:defaultUserName", "用户");
  const color = isAgent ? "#8b5cf6" : "#3b82f6";
  return [...editors, { id, name: editor_name || name, color, type: isAgent ? "agent" : "user" }];
}

/** What a change elsewhere says about a document; nothing when this window knows of a later one. */
export function resourceUpdateToDocumentPatch(
  { type, title, status, updated_at, metadata = {} }: ResourceEvent,
  current: Pick<DocumentRecord, "updated_at">,
): Partial<DocumentRecord> | undefined {
  if (type !== "resource_updated") return undefined;
  if (updated_at && Date.parse(updated_at) <= Date.parse(current.updated_at)) return undefined;
  const { icon, cover_image, tags } = metadata;
  const isTags = Array.isArray(tags) && strings(tags).length === tags.length;
  const patch: Partial<DocumentRecord> = {
    ...(title !== undefined && { title }),
    ...((status === "active" || status === "archived") && { status }),
    ...(updated_at && { updated_at }),
    ...(typeof icon === "string" && { icon }),
    ...(typeof cover_image === "string" && { cover_image }),
    ...(isTags && { tags: tags as string[] }),
  };
  return Object.keys(patch).length > 0 ? patch : undefined;
}
