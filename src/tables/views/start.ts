/*
 * Registers tables, shared forms and the token settings with the shell, so that tabs, chat, file
 * opening and addresses can reach them. The entries hold light callbacks, while panes, import and
 * sending of kept edits sit behind dynamic imports that run when first needed. Opening a tab goes
 * through `renderPane`, and creating a table goes through one request helper, whether a tab or the
 * asset browser asks for it.
 */
import { ClipboardList, KeyRound, Table2 } from "lucide-react";
import { createElement } from "react";
import { FORM_PAGE } from "#protocol/api/form.ts";
import { TABLE } from "#protocol/api/table.ts";
import { text } from "#src/bridge/values.ts";
import { registerFileEditor } from "#src/opening/editorCopies.ts";
import { registerOwnAddress } from "#src/opening/ownAddresses.ts";
import { sendWaitingEdits } from "#src/realtime/waitingCopies.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import { PUBLIC_WEB_BASE_URL } from "#src/services/apiConfig.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { registerSettingsSections } from "#src/shell/settingsSections.ts";
import { setTableServer } from "#src/spaces/useAssetBrowserTables.ts";
import { late } from "#src/ui/late.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { shownViewOf } from "./shownView.ts";
import { registerOfflineEditsBucket } from "./offlineEdits.ts";

/**
 * Shared by `prefetch` and the lazy pane below. A module is evaluated once, so a pane opened after
 * a prefetch uses what was already loaded.
 */
const load = () => import("./pane/tablePaneView.tsx");
/**
 * The pane is a named export, so it is wrapped as `default` for the lazy loader.
 */
const FormPane = late(async () => ({ default: (await import("./formPane.tsx")).FormPane }));
const TablePaneView = late(async () => ({ default: (await load()).TablePaneView }));

/**
 * A function rather than a constant, so the label is looked up in the language in use at the time
 * of the call.
 */
const untitled = () => i18n.t("context:label.untitledTable", "未命名表格");

/** Called once, when the window starts. Nothing else of the tables loads before one is opened. */
export function start(): void {
  apiTokens();
  sharedForms();
  registerOfflineEditsBucket();
  sendWaitingEdits("table", {
    async listOthers() {
      const { listKeptWrites } = await import("#src/tables/data/keptWrites.ts");
      return (await listKeptWrites()).map(({ tableId: id }) => ({ id, organizationId: "" }));
    },
    send: async ({ id }) => (await import("#src/tables/data/sendWaiting.ts")).sendWaitingTable(id),
  });
  setTableServer({
    list: async (organization_id) =>
      (await apiService.call(TABLE.LIST, { query: { organization_id } })).tables,
    create: ({ name, organizationId, spaceId }) => createTable(organizationId, spaceId, name),
  });
  contextRegistry.register({
    type: "kivdata",
    appId: "kivdata",
    displayLabel: "Tables",
    displayEmoji: "📊",
    backendAliases: ["table", "table_selection"],
    persistOnly: true,
    keepAlive: true,
    keepAliveSuspendMode: "visibility",
    needsWidth: true,
    transientMeta: ["viewId", "recordId", "commentId", "opened_at"],
    prefetch: load,
    // The key makes React mount a new pane for another table instead of carrying the state of the
    // last one over. The view, record and comment come from the tab's meta and may be missing.
    renderPane: ({ id, meta = {} }, { isPaneActive, isVisible }) =>
      createElement(TablePaneView, {
        key: id,
        tableId: id,
        viewId: text(meta["viewId"]),
        recordId: text(meta["recordId"]),
        commentId: text(meta["commentId"]),
        openedAt: text(meta["opened_at"]),
        isPaneActive,
        isVisible,
      }),
    getTabLabel: ({ title }) => title || untitled(),
    getTabIcon: ({ meta }) => text(meta?.["icon"]) ?? createElement(Table2),
    appMeta: {
      idField: "current_table_id",
      // Adds what the open table reports of its view to the id and title. Until the tables' code
      // has registered its reader, `shownViewOf` gives an empty object and these two fields stand
      // alone.
      resolve: ({ id, title }) => ({
        current_table_id: id,
        current_table_title: title,
        ...shownViewOf(id),
      }),
    },
    attachToChat: {
      refType: "table",
      // The view goes along only if its id is known: with `current_view_id` "v1" the meta is `{
      // view_id: "v1", view_shows }`, without it `{}`. A tab that has no id yet can't be attached.
      buildRef({ id, title }) {
        const { current_view_id: view_id, current_view_shows: view_shows } = shownViewOf(id);
        const meta = { ...(view_id !== undefined && { view_id, view_shows }) };
        return id ? { resourceId: id, label: title || untitled(), meta } : undefined;
      },
    },
    // Gives nothing when no organization is selected, as the request needs one. A blank title
    // becomes the untitled label before the call, and the tab then takes the name the server
    // answered with.
    async create({ spaceId }, title = "") {
      const organization_id = accounts().organizationId();
      if (!organization_id) return undefined;
      const table = await createTable(organization_id, spaceId, title.trim() || untitled());
      return { id: table.id, title: table.name };
    },
    quickAction: {
      icon: createElement(Table2, { size: 16 }),
      labelKey: "context:home.quickActions.newTable",
      shortLabelKey: "context:home.quickActions.shortTable",
    },
  });
  registerFileEditor({
    type: "kivdata",
    label: () => i18n.t("chat:card.openFile.editInTable", "在 Norvane表格中编辑"),
    endings: ["xlsx", "xls", "ods", "csv", "tsv"],
    maxBytes: 150 * 1024 * 1024,
    importFile: async (file, place) => (await import("./importNewTable.ts")).importNewTable(file, place),
  });
}

/**
 * Opens shared forms in the window, where the person is signed in, as some forms ask of them. Any browser can open
 * them, too.
 */
function sharedForms(): void {
  contextRegistry.register({
    type: "kivform",
    appId: "kivform",
    persistOnly: true,
    keepAlive: true,
    renderPane: ({ id }) => createElement(FormPane, { key: id, shareId: id }),
    getTabLabel: ({ title }) => title || i18n.t("view:form.untitledForm", "未命名表单"),
    getTabIcon: () => createElement(ClipboardList),
  });
  // Splits the path after its last slash, so "/a/b" gives "/a/" and "b"; a path that ends in a
  // slash doesn't match and leaves both undefined. The address counts as a form only if the folder
  // equals the form page's and the origin equals the public web address's. If that base address is
  // missing or can't be parsed, its origin is undefined and nothing matches.
  registerOwnAddress(({ origin, pathname }) => {
    const [path, id] = /^(.*\/)([^/]+)$/.exec(pathname)?.slice(1) ?? [];
    const isForm = id && path === FORM_PAGE("") && origin === URL.parse(PUBLIC_WEB_BASE_URL ?? "")?.origin;
    return isForm ? { type: "kivform", id: decodeURIComponent(id) } : undefined;
  });
}

/** Tokens for other programs, which work on tables alone. */
const apiTokens = () =>
  registerSettingsSections({
    group: "account",
    category: "profile",
    section: "apiTokens",
    titleKey: "settings:apiToken.title",
    icon: KeyRound,
    Panel: preloadable(() => import("./tokens/apiTokensPanel.tsx")),
  });

/**
 * A `space_id` of null asks for a table outside any given space.
 */
const createTable = (organization_id: string, space_id: string | null, name: string) =>
  apiService.call(TABLE.CREATE, { body: { organization_id, space_id, name, use_default_fields: true } });
