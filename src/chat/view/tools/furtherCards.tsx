/*
 * Registers the cards of many tools by name: icon, labels, a one-line summary and, for many, a
 * view of the answer. Tools of one family start from a shared base object and override what
 * differs, so a change to a base reaches every tool that spreads it. Summaries are drawn from the
 * call's input, its data or both. Heavier views are wrapped in late with a dynamic import. The
 * registration runs as a side effect when the module is loaded, so something must import it for
 * the cards to exist.
 */
import {
  Database,
  FileSearch,
  Globe,
  Layers,
  ListChecks,
  PanelRight,
  Presentation,
  Server,
  SquareTerminal,
  Table2,
  Trash2,
} from "lucide-react";
import { text } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";
import { listed } from "#src/services/phrases.ts";
import { late } from "#src/ui/late.ts";
import { registerToolCards, type ToolCardDefinition } from "#src/chat/runtime/toolCards.tsx";
import { TerminalCard } from "./terminalCard.tsx";
import { CodeSearchCard } from "./codeSearchCard.tsx";
import { OpenTabsView } from "./openTabsView.tsx";
import { PlaceView } from "./placeView.tsx";
import { FoundTablesView, ProjectTasksView } from "./resourceViews.tsx";
import { parseResourcePointer } from "#src/opening/resourcePointer.ts";
import { shownPage } from "#src/services/shownAddress.ts";

/**
 * The three record views below share this import. A module is evaluated once, so calling it again
 * yields the same module.
 */
const records = () => import("./recordViews.tsx");
/**
 * The module exports its views by name, while late is given an object with a default, hence the
 * wrapping here and below.
 */
const SqlResultView = late(async () => ({ default: (await records()).SqlResultView }));
const RecordOpCard = late(async () => ({ default: (await records()).RecordOpCard }));
const UpdateByFilterView = late(async () => ({ default: (await records()).UpdateByFilterView }));
const SlidesView = late(async () => ({ default: (await import("./slidesView.tsx")).SlidesView }));
const WebSearchCard = late(async () => ({ default: (await import("./webViews.tsx")).WebSearchCard }));
const WebPageFetchCard = late(async () => ({ default: (await import("./webViews.tsx")).WebPageFetchCard }));

/**
 * Base for the tools that run a command line. Because TerminalCard is its view, commandOf also
 * reads the answers of these tools as command results.
 */
const command: ToolCardDefinition = {
  icon: SquareTerminal,
  labelKey: "chat:tool.runCommand",
  // The agent's explanation is preferred, and the command line itself stands in when there is
  // none.
  compactSummary: ({ explanation, command: line }) => text(explanation) ?? text(line),
  speaksForItself: true,
  View: TerminalCard,
  isOpenFirst: true,
};
/** The card for code that the model's service runs, in a computer of its own. */
const code: Omit<ToolCardDefinition, "labelKey"> = {
  icon: SquareTerminal,
  compactSummary: ({ path }) => text(path),
  View: TerminalCard,
};
const query: ToolCardDefinition = {
  icon: Database,
  labelKey: "chat:tool.queryData",
  // Falls from the explanation to the SQL and then to a query in words.
  compactSummary: ({ explanation, sql, query: words }) => text(explanation) ?? text(sql) ?? text(words),
  // Gives the SQL only when an explanation has taken its place in the summary; otherwise the same
  // statement would be told twice.
  exactly: ({ explanation, sql }) => (text(explanation) ? text(sql) : undefined),
  speaksForItself: true,
  View: SqlResultView,
};
/**
 * Shared by the tools that change tables or records. It has no labelKey, so each tool that spreads
 * it must add one; satisfies checks the fields that are here without asking for the rest.
 */
const changing = {
  icon: Table2,
  // The title comes from the data, not from the input, so there is none until the data holds it.
  compactSummary: (_, { title }) => text(title),
  View: RecordOpCard,
  changesRecords: true,
} satisfies Partial<ToolCardDefinition>;
const creating: ToolCardDefinition = {
  ...changing,
  labelKey: "chat:tool.createRecord",
  done: "chat:step.addedRecords",
};
const updating: ToolCardDefinition = {
  ...changing,
  labelKey: "chat:tool.updateRecord",
  done: "chat:step.changedRecords",
};
/**
 * The icon has to follow the spread, or the table icon of the base would win.
 */
const deleting: ToolCardDefinition = {
  ...changing,
  icon: Trash2,
  labelKey: "chat:tool.deleteRecord",
  done: "chat:step.deletedRecords",
};

/** What a link is called: a resource goes by its title, where the link has one. */
function nameOfLink(link: string): string | undefined {
  // A resource whose link has no title gives undefined, which lets the caller fall back to another
  // name. Links of no known type go by their page address.
  const { type, meta } = parseResourcePointer(link);
  return type ? text(meta?.["title"]) : shownPage(link);
}

/**
 * Sets no view, so the tools that spread it have only what the step's line shows.
 */
const ofTab = {
  icon: PanelRight,
  compactSummary: (_, { title }) => text(title),
  isWholeInLine: true,
} satisfies Partial<ToolCardDefinition>;

const slides = {
  icon: Presentation,
  // The title in the data wins over the one in the input, so a deck goes by the name it really has
  // once that is known.
  compactSummary: ({ title }, data) => text(data["title"]) ?? text(title),
  View: SlidesView,
} satisfies Partial<ToolCardDefinition>;

/** Tools of servers and rooms, and those that other versions of the engine have. */
registerToolCards({
  terminal_execute: command,
  execute_in_terminal: command,
  code_execution: { ...code, labelKey: "chat:blockTimeline.serverTool.codeExecution" },
  bash_code_execution: { ...command, labelKey: "chat:blockTimeline.serverTool.bashExecution" },
  text_editor_code_execution: { ...code, labelKey: "chat:blockTimeline.serverTool.textEditor" },
  ssh_execute: { ...command, icon: Server, labelKey: "chat:tool.runRemote" },
  semantic_search: {
    icon: FileSearch,
    labelKey: "chat:tool.searchFiles",
    done: "chat:step.searched",
    compactSummary: ({ query: words }) => text(words),
    View: CodeSearchCard,
  },
  web_search: {
    icon: Globe,
    labelKey: "chat:tool.searchWeb",
    done: "chat:step.searched",
    // Two names for the search words are accepted, with search_term first.
    compactSummary: ({ search_term: term, query: words }) => text(term) ?? text(words),
    View: WebSearchCard,
  },
  web_page_fetch: {
    icon: Globe,
    labelKey: "chat:tool.readPage",
    done: "chat:step.read",
    // The address is shortened only if there is one; otherwise the step has no summary.
    compactSummary: ({ url }) => text(url) && shownPage(String(url)),
    View: WebPageFetchCard,
  },
  open_in_workbench: {
    icon: PanelRight,
    labelKey: "chat:tool.openTab",
    done: "chat:step.opened",
    // A link decides first, by its own name or else by the title in the data. Without a link the
    // app's name is used, then the word for a terminal, and an empty text if none of these was
    // given.
    compactSummary: ({ link, app, terminal }, { title }) =>
      text(link)
        ? (nameOfLink(String(link)) ?? text(title))
        : (text(app) ?? (terminal ? i18n.t("context:label.terminal") : "")),
    View: PlaceView,
  },
  list_open_tabs: { icon: PanelRight, labelKey: "chat:tool.listTabs", View: OpenTabsView },
  close_tab: { ...ofTab, labelKey: "chat:tool.closeTab" },
  arrange_tabs: { ...ofTab, labelKey: "chat:tool.arrangeTabs" },
  purge_browser_session: {
    icon: Globe,
    labelKey: "chat:tool.endBrowserSession",
    compactSummary: ({ name }) => text(name),
    isWholeInLine: true,
  },
  project_members_list: { icon: Layers, labelKey: "chat:tool.projectMembers" },
  project_tasks_list: { icon: Layers, labelKey: "chat:tool.projectTasks", View: ProjectTasksView },
  project_tasks_create: {
    icon: Layers,
    labelKey: "chat:tool.createProjectTasks",
    done: "chat:step.created",
    doing: "chat:step.toCreate",
    // Tasks without a title add an empty list, which flatMap drops: titles "A", none and "B" are
    // listed as "A" and "B". Input that isn't a list gives no summary.
    compactSummary: ({ tasks }) =>
      Array.isArray(tasks) ? listed(tasks.flatMap((task) => text(task?.title) ?? [])) : undefined,
    View: ProjectTasksView,
  },
  list_tables: {
    icon: Table2,
    labelKey: "chat:tool.listTables",
    done: "chat:step.searched",
    doing: "chat:step.toSearch",
    compactSummary: ({ query: words }) => text(words),
    View: FoundTablesView,
  },
  create_table: {
    ...changing,
    labelKey: "chat:tool.createTable",
    done: "chat:step.created",
    doing: "chat:step.toCreate",
    // Replaces the summary of the base: the table's name is already in the input, so it can be
    // shown before any data has come.
    compactSummary: ({ name }) => text(name),
  },
  add_fields: { ...changing, labelKey: "chat:tool.addFields", done: "chat:step.edited" },
  sql_query: query,
  read_slides: { ...slides, labelKey: "chat:tool.readSlides", done: "chat:step.read" },
  create_slides: {
    ...slides,
    labelKey: "chat:tool.createSlides",
    done: "chat:step.created",
    doing: "chat:step.toCreate",
    changesRecords: true,
  },
  edit_slides: {
    ...slides,
    labelKey: "chat:tool.editSlides",
    done: "chat:step.edited",
    changesRecords: true,
  },
  view_slide: { icon: Presentation, labelKey: "chat:tool.viewSlide" },
  create_record: creating,
  batch_create_records: creating,
  update_record: updating,
  batch_update_records: updating,
  delete_record: deleting,
  batch_delete_records: deleting,
  import_table_file: { ...creating, labelKey: "chat:tool.importTableFile" },
  update_by_filter: {
    icon: ListChecks,
    labelKey: "chat:tool.updateByFilter",
    done: "chat:step.changedRecords",
    compactSummary: (_, { title }) => text(title),
    View: UpdateByFilterView,
    changesRecords: true,
  },
});
