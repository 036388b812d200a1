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
import { late } from "#src/ui/late.ts";
import { registerToolCards, type ToolCardDefinition } from "#src/chat/runtime/toolCards.tsx";
import { TerminalCard } from "./terminalCard.tsx";
import { CodeSearchCard } from "./codeSearchCard.tsx";
import { PlaceView } from "./placeView.tsx";
import { FoundTablesView, ProjectTasksView } from "./resourceViews.tsx";
import { parseResourcePointer } from "#src/opening/resourcePointer.ts";
import { shownPage } from "#src/services/shownAddress.ts";

const records = () => import("./recordViews.tsx");
const SqlResultView = late(async () => ({ default: (await records()).SqlResultView }));
const RecordOpCard = late(async () => ({ default: (await records()).RecordOpCard }));
const UpdateByFilterView = late(async () => ({ default: (await records()).UpdateByFilterView }));
const SlidesView = late(async () => ({ default: (await import("./slidesView.tsx")).SlidesView }));
const WebSearchCard = late(async () => ({ default: (await import("./webViews.tsx")).WebSearchCard }));
const WebPageFetchCard = late(async () => ({ default: (await import("./webViews.tsx")).WebPageFetchCard }));

const command: ToolCardDefinition = {
  icon: SquareTerminal,
  name: "chat:tool.runCommand",
  subject: ({ explanation, command: line }) => text(explanation) ?? text(line),
  speaksForItself: true,
  View: TerminalCard,
  isOpenFirst: true,
};
/** By the model's service, in a computer of its own. */
const code: Omit<ToolCardDefinition, "name"> = {
  icon: SquareTerminal,
  subject: ({ path }) => text(path),
  View: TerminalCard,
};
const query: ToolCardDefinition = {
  icon: Database,
  name: "chat:tool.queryData",
  subject: ({ explanation, sql, query: words }) => text(explanation) ?? text(sql) ?? text(words),
  exactly: ({ explanation, sql }) => (text(explanation) ? text(sql) : undefined),
  speaksForItself: true,
  View: SqlResultView,
};
const changing = {
  icon: Table2,
  subject: (_, { title }) => text(title),
  View: RecordOpCard,
  changesRecords: true,
} satisfies Partial<ToolCardDefinition>;
const creating: ToolCardDefinition = {
  ...changing,
  name: "chat:tool.createRecord",
  done: "chat:step.addedRecords",
};
const updating: ToolCardDefinition = {
  ...changing,
  name: "chat:tool.updateRecord",
  done: "chat:step.changedRecords",
};
const deleting: ToolCardDefinition = {
  ...changing,
  icon: Trash2,
  name: "chat:tool.deleteRecord",
  done: "chat:step.deletedRecords",
};

/** A resource goes by its title, where the link has one. */
function nameOfLink(link: string): string | undefined {
  const { type, meta } = parseResourcePointer(link);
  return type ? text(meta?.["title"]) : shownPage(link);
}

const slides = {
  icon: Presentation,
  subject: ({ title }, data) => text(data["title"]) ?? text(title),
  View: SlidesView,
} satisfies Partial<ToolCardDefinition>;

/** Tools of servers and rooms, and those that other versions of the engine have. */
registerToolCards({
  terminal_execute: command,
  execute_in_terminal: command,
  code_execution: { ...code, name: "chat:blockTimeline.serverTool.codeExecution" },
  bash_code_execution: { ...command, name: "chat:blockTimeline.serverTool.bashExecution" },
  text_editor_code_execution: { ...code, name: "chat:blockTimeline.serverTool.textEditor" },
  ssh_execute: { ...command, icon: Server, name: "chat:tool.runRemote" },
  semantic_search: {
    icon: FileSearch,
    name: "chat:tool.searchFiles",
    done: "chat:step.searched",
    subject: ({ query: words }) => text(words),
    View: CodeSearchCard,
  },
  web_search: {
    icon: Globe,
    name: "chat:tool.searchWeb",
    done: "chat:step.searched",
    subject: ({ search_term: term, query: words }) => text(term) ?? text(words),
    View: WebSearchCard,
  },
  web_page_fetch: {
    icon: Globe,
    name: "chat:tool.readPage",
    done: "chat:step.read",
    subject: ({ url }) => text(url) && shownPage(String(url)),
    View: WebPageFetchCard,
  },
  open_in_workbench: {
    icon: PanelRight,
    name: "chat:tool.openTab",
    done: "chat:step.opened",
    subject: ({ link, app, terminal }) =>
      text(link)
        ? nameOfLink(String(link))
        : (text(app) ?? (terminal ? i18n.t("context:label.terminal") : "")),
    View: PlaceView,
  },
  list_open_tabs: { icon: PanelRight, name: "chat:tool.listTabs" },
  close_tab: { icon: PanelRight, name: "chat:tool.closeTab" },
  arrange_tabs: { icon: PanelRight, name: "chat:tool.arrangeTabs" },
  purge_browser_session: {
    icon: Globe,
    name: "chat:tool.endBrowserSession",
    subject: ({ name }) => text(name),
  },
  project_members_list: { icon: Layers, name: "chat:tool.projectMembers" },
  project_tasks_list: { icon: Layers, name: "chat:tool.projectTasks", View: ProjectTasksView },
  project_tasks_create: {
    icon: Layers,
    name: "chat:tool.createProjectTasks",
    done: "chat:step.created",
    doing: "chat:step.toCreate",
    subject: ({ tasks }) =>
      Array.isArray(tasks) ? tasks.flatMap((task) => text(task?.title) ?? []).join(", ") : undefined,
    View: ProjectTasksView,
  },
  list_tables: {
    icon: Table2,
    name: "chat:tool.listTables",
    done: "chat:step.searched",
    doing: "chat:step.toSearch",
    subject: ({ query: words }) => text(words),
    View: FoundTablesView,
  },
  create_table: {
    ...changing,
    name: "chat:tool.createTable",
    done: "chat:step.created",
    doing: "chat:step.toCreate",
    subject: ({ name }) => text(name),
  },
  add_fields: { ...changing, name: "chat:tool.addFields", done: "chat:step.edited" },
  sql_query: query,
  sql_execute: query,
  read_slides: { ...slides, name: "chat:tool.readSlides", done: "chat:step.read" },
  create_slides: {
    ...slides,
    name: "chat:tool.createSlides",
    done: "chat:step.created",
    doing: "chat:step.toCreate",
    changesRecords: true,
  },
  edit_slides: {
    ...slides,
    name: "chat:tool.editSlides",
    done: "chat:step.edited",
    changesRecords: true,
  },
  view_slide: { icon: Presentation, name: "chat:tool.viewSlide" },
  create_record: creating,
  batch_create_records: creating,
  update_record: updating,
  batch_update_records: updating,
  delete_record: deleting,
  batch_delete_records: deleting,
  import_table_file: { ...creating, name: "chat:tool.importTableFile" },
  update_by_filter: {
    icon: ListChecks,
    name: "chat:tool.updateByFilter",
    done: "chat:step.changedRecords",
    subject: (_, { title }) => text(title),
    View: UpdateByFilterView,
    changesRecords: true,
  },
});
