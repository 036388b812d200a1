import { FileText } from "lucide-react";
import { createElement } from "react";
import { DOCUMENT } from "#protocol/api/document.ts";
import { strings, text } from "#src/bridge/values.ts";
import { registerFileEditor } from "#src/opening/editorCopies.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { late } from "#src/ui/late.ts";
import { keepTyping } from "#src/ui/typedAhead.ts";
import { mayCloseDocument } from "./session/closing.ts";
import { registerOfflineDraftsBucket } from "./session/offlineDraftsBucket.ts";
import { sendWaitingDocuments } from "./session/waitingDocuments.ts";

const load = () => import("./panel/kivdocPanelApp.tsx");
const KivdocPanelApp = late(async () => ({ default: (await load()).KivdocPanelApp }));

const untitled = () => i18n.t("kivdoc:untitledDocument", "未命名文档");

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerOfflineDraftsBucket();
  sendWaitingDocuments();
  contextRegistry.register({
    type: "kivdoc",
    appId: "kivdoc",
    displayLabel: "Docs",
    displayEmoji: "📄",
    backendAliases: ["document", "doc", "doc_selection"],
    persistOnly: true,
    keepAlive: true,
    keepAliveSuspendMode: "visibility",
    transientMeta: ["focusTitle", "showVersionHistory", "commentId", "block_ids", "full_text", "opened_at"],
    prefetch: load,
    renderPane: ({ id, meta = {} }, { spaceId, isPaneActive, isVisible }) =>
      createElement(KivdocPanelApp, {
        key: id,
        appId: "kivdoc",
        documentId: id,
        spaceId: text(meta["spaceId"]) ?? spaceId,
        organizationIdOverride: text(meta["organizationId"]) ?? null,
        focusTitle: meta["focusTitle"] === true,
        initialShowVersionHistory: meta["showVersionHistory"] === true,
        commentId: text(meta["commentId"]),
        passage: {
          kind: "doc_selection",
          blockIds: strings([meta["block_ids"]].flat()),
          fullText: text(meta["full_text"]),
        },
        openedAt: text(meta["opened_at"]),
        isPaneActive,
        isVisible,
      }),
    getTabLabel: ({ title }) => title || untitled(),
    getTabIcon: ({ meta }) => text(meta?.["icon"]) ?? createElement(FileText),
    appMeta: { idField: "current_doc_id", titleField: "current_doc_title" },
    attachToChat: {
      refType: "document",
      buildRef: ({ id, title }) => (id ? { resourceId: id, label: title || untitled() } : undefined),
    },
    async create({ spaceId }, title = "") {
      const organization_id = accounts().organizationId();
      if (!organization_id) return undefined;
      const body = { organization_id, space_id: spaceId, title };
      // who begins a document often goes on to type its title at once
      const endTyping = title ? undefined : keepTyping({ withLines: true });
      const { document } = await apiService.call(DOCUMENT.CREATE, { body }).catch((error: unknown) => {
        endTyping?.();
        throw error;
      });
      return { id: document.id, title: document.title };
    },
    quickAction: {
      icon: createElement(FileText, { size: 16 }),
      labelKey: "context:home.quickActions.newDocument",
      shortLabelKey: "context:home.quickActions.shortDocument",
    },
    beforeClose: (tab) => mayCloseDocument(tab),
  });
  registerFileEditor({
    type: "kivdoc",
    label: () => i18n.t("chat:card.openFile.editInDocument", "在 Norvane文档中编辑"),
    endings: ["docx", "odt", "pdf"],
    texts: ["md", "markdown", "txt", "html", "htm"],
    maxBytes: 50 * 1024 * 1024,
    importFile: async (file, place) =>
      (await import("./imports/importDocument.ts")).importDocument(file, place),
    findCopy: async (place) => (await import("./imports/importDocument.ts")).findImportedDocument(place),
  });
}
