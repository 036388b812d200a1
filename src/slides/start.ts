/*
 * Makes slides known to the rest of the app by handing descriptions and callbacks to its
 * registries: the pane type, the sender of waiting edits, the reader of presentations and the
 * editor for pptx files. The heavy modules sit behind import() inside these callbacks, so
 * registering doesn't load them. A static import of one of them here would bring it into the start
 * of the window.
 */
import { Presentation } from "lucide-react";
import { createElement } from "react";
import { SLIDE } from "#protocol/api/slide.ts";
import { text } from "#src/bridge/values.ts";
import { registerPresentationReader } from "#src/files/presentations.ts";
import { registerFileEditor } from "#src/opening/editorCopies.ts";
import { sendWaitingEdits } from "#src/realtime/waitingCopies.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { late } from "#src/ui/late.ts";
import { registerOfflineOverflowBucket } from "./offlineOverflow.ts";

/**
 * Shared by prefetch and the late component. A module is evaluated once, so a prefetch makes the
 * later drawing find it loaded.
 */
const load = () => import("./host/slideEditorHost.tsx");
const SlideEditorHost = late(async () => ({ default: (await load()).SlideEditorHost }));

/**
 * A function, so that the label is looked up at each use, in the language that is set then.
 */
const untitled = () => i18n.t("context:label.untitledPpt");

/** Called once, when the window starts. Nothing else of the slides loads before a deck is opened. */
export function start(): void {
  registerOfflineOverflowBucket();
  sendWaitingEdits("slide", {
    send: async (deck) => (await import("./sync/sendWaiting.ts")).sendWaitingDeck(deck),
  });
  contextRegistry.register({
    type: "kivslide",
    appId: "kivslide",
    displayLabel: "Slides",
    displayEmoji: "📽️",
    backendAliases: ["slide", "ppt", "presentation"],
    persistOnly: true,
    needsWidth: true,
    keepAlive: true,
    keepAliveSuspendMode: "visibility",
    transientMeta: ["showVersionHistory"],
    prefetch: load,
    // The key keeps the full id, so another deck gets a fresh editor instead of the state of the
    // last one. Only a leading "pptx-" is cut off for projectId: "pptx-42" becomes "42", while
    // "42" stays as it is.
    renderPane: ({ id, meta = {} }, { isPaneActive, isVisible }) =>
      createElement(SlideEditorHost, {
        key: id,
        // of decks that began as a file of another program
        projectId: id.replace(/^pptx-/, ""),
        organizationId: text(meta["organizationId"]),
        showHistory: meta["showVersionHistory"] === true,
        isPaneActive,
        isVisible,
      }),
    getTabLabel: ({ title }) => title || untitled(),
    getTabIcon: () => createElement(Presentation),
    appMeta: { idField: "current_slide_id", titleField: "current_slide_title" },
    attachToChat: {
      refType: "slide",
      buildRef: ({ id, title }) => (id ? { resourceId: id, label: title || untitled() } : undefined),
    },
    // Without an organization no request is sent and the result is undefined. A title of blanks
    // alone falls back to the untitled label, and the tab takes the name that the server answers
    // with, not the one that was sent.
    async create({ spaceId }, title = "") {
      const organization_id = accounts().organizationId();
      if (!organization_id) return undefined;
      const body = { organization_id, space_id: spaceId, name: title.trim() || untitled() };
      const { id, name } = await apiService.call(SLIDE.CREATE, { body });
      return { id, title: name };
    },
    quickAction: {
      icon: createElement(Presentation, { size: 16 }),
      labelKey: "context:home.quickActions.newPpt",
      shortLabelKey: "context:home.quickActions.shortPpt",
    },
  });
  registerPresentationReader(async (bytes, name) =>
    (await import("./exchange/readPresentation.tsx")).readPresentation(bytes, name),
  );
  registerFileEditor({
    type: "kivslide",
    label: () => i18n.t("context:pptxEditor.edit"),
    endings: ["pptx"],
    maxBytes: 50 * 1024 * 1024,
    // The importer calls it name, the registry wants title; only these two fields are passed on.
    async importFile(file, place) {
      const { id, name: title } = await (await import("./exchange/importDeck.ts")).importDeck(file, place);
      return { id, title };
    },
  });
}
