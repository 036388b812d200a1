import {
  Bot,
  ChartNoAxesCombined,
  CircleQuestionMark,
  FileInput,
  FileOutput,
  FilePen,
  FilePlus2,
  FileSearch,
  FileText,
  Folder,
  Globe,
  ListChecks,
  ListTodo,
  Search,
  SquareTerminal,
  Trash2,
} from "lucide-react";
import { isRecord, strings, text } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";
import { listed } from "#src/services/phrases.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { late } from "#src/ui/late.ts";
import { registerToolCards, type ToolCardDefinition } from "#src/chat/runtime/toolCards.tsx";
import { ProposedPlan } from "../plans/planCard.tsx";
import { Widget } from "../widgets/widget.tsx";
import { DiffCardRenderer } from "./diffCard.tsx";
import { TerminalCard } from "./terminalCard.tsx";
import { DocumentView } from "./documentView.tsx";
import { CodeSearchCard } from "./codeSearchCard.tsx";
import { PlaceView } from "./placeView.tsx";
import { nameOfFile } from "./fileName.ts";
import { FileReadCard } from "./fileReadCard.tsx";
import { FoundResourcesView, ReadDocumentView } from "./resourceViews.tsx";
import { progressOf, TodoCard } from "./todoCard.tsx";

const AnswersView = late(async () => ({ default: (await import("./answersView.tsx")).AnswersView }));

type Input = Parameters<NonNullable<ToolCardDefinition["compactSummary"]>>[0];

const fileOf = ({ path }: Input) => text(path) && nameOfFile(String(path));
/** The one in which the agent works has a name, too, where "." or nothing stands for it. */
const folderOf = ({ path }: Input, data: Input) =>
  fileNameOf(text(path) ?? "") ? text(path) : fileNameOf(text(data["path"]) ?? "");
const documentOf = ({ title }: Input, data: Input) => text(data["title"]) ?? text(title);
/** What was asked, and what the person said where that is one thing. */
const questionOf = ({ title, questions }: Input, data: Input) => {
  const [first] = Array.isArray(questions) ? questions : [];
  const question = text(title) ?? (isRecord(first) ? text(first["prompt"]) : undefined);
  const [answered, ...others] = Array.isArray(data["questions"]) ? data["questions"] : [];
  const answer = others.length === 0 && isRecord(answered) ? listed(strings(answered["answers"])) : undefined;
  return question && answer ? `${question} → ${answer}` : question;
};

const asking = {
  icon: CircleQuestionMark,
  done: "chat:step.asked",
  doing: "chat:step.asked",
  compactSummary: questionOf,
  View: AnswersView,
} satisfies Partial<ToolCardDefinition>;

/** The tools of Norvane's own engine. */
registerToolCards({
  run_terminal_command: {
    icon: SquareTerminal,
    labelKey: "chat:tool.runCommand",
    compactSummary: ({ explanation, command }) => text(explanation) ?? text(command),
    exactly: ({ explanation, command }) => (text(explanation) ? text(command) : undefined),
    speaksForItself: true,
    View: TerminalCard,
    isOpenFirst: true,
  },
  show_widget: {
    icon: ChartNoAxesCombined,
    labelKey: "chat:richContent.widgetBadge",
    compactSummary: ({ title }) => text(title),
    View: Widget,
    standsAlone: true,
  },
  connect: { icon: Globe, labelKey: "chat:tool.connect" },
  read_terminal: {
    icon: SquareTerminal,
    labelKey: "chat:tool.readOutput",
    compactSummary: (_, { command }) => text(command) && i18n.t("chat:tool.readOutput"),
    exactly: (_, { command }) => text(command),
    View: TerminalCard,
  },
  stop_terminal: {
    icon: SquareTerminal,
    labelKey: "chat:tool.stopCommand",
    compactSummary: (_, { command }) => text(command) && i18n.t("chat:tool.stopCommand"),
    exactly: (_, { command }) => text(command),
    View: TerminalCard,
  },
  read_file: {
    icon: FileText,
    labelKey: "chat:tool.readFile",
    done: "chat:step.read",
    doing: "chat:step.toRead",
    compactSummary: fileOf,
    View: FileReadCard,
  },
  write_file: {
    icon: FilePlus2,
    labelKey: "chat:tool.writeFile",
    done: "chat:step.wrote",
    doing: "chat:step.toWrite",
    compactSummary: fileOf,
    View: DiffCardRenderer,
    isOpenFirst: true,
  },
  edit_file: {
    icon: FilePen,
    labelKey: "chat:tool.editFile",
    done: "chat:step.edited",
    doing: "chat:step.toEdit",
    compactSummary: fileOf,
    View: DiffCardRenderer,
    isOpenFirst: true,
  },
  delete_file: {
    icon: Trash2,
    labelKey: "chat:tool.deleteFile",
    done: "chat:step.deleted",
    doing: "chat:step.toDelete",
    compactSummary: fileOf,
    View: PlaceView,
  },
  list_directory: {
    icon: Folder,
    labelKey: "chat:tool.listFolder",
    done: "chat:step.listed",
    doing: "chat:step.toList",
    compactSummary: folderOf,
    View: CodeSearchCard,
  },
  glob_search: {
    icon: FileSearch,
    labelKey: "chat:tool.findFiles",
    done: "chat:step.searched",
    doing: "chat:step.toSearch",
    compactSummary: ({ glob_pattern: pattern }) => text(pattern),
    View: CodeSearchCard,
  },
  grep_search: {
    icon: Search,
    labelKey: "chat:tool.searchFiles",
    done: "chat:step.searched",
    doing: "chat:step.toSearch",
    compactSummary: ({ pattern }) => text(pattern),
    View: CodeSearchCard,
  },
  find_resources: {
    icon: Search,
    labelKey: "chat:tool.findResources",
    done: "chat:step.searched",
    doing: "chat:step.toSearch",
    compactSummary: ({ query }) => text(query),
    View: FoundResourcesView,
  },
  read_document: {
    icon: FileText,
    labelKey: "chat:tool.readDocument",
    done: "chat:step.read",
    compactSummary: documentOf,
    View: ReadDocumentView,
  },
  create_document: {
    icon: FilePlus2,
    labelKey: "chat:tool.createDocument",
    done: "chat:step.wrote",
    doing: "chat:step.toWrite",
    compactSummary: documentOf,
    View: DocumentView,
    changesRecords: true,
  },
  edit_document: {
    icon: FilePen,
    labelKey: "chat:tool.editDocument",
    done: "chat:step.edited",
    compactSummary: documentOf,
    View: DocumentView,
    changesRecords: true,
  },
  import_resource: {
    icon: FileInput,
    labelKey: "chat:tool.importResource",
    compactSummary: fileOf,
    View: PlaceView,
    changesRecords: true,
  },
  export_resource: {
    icon: FileOutput,
    labelKey: "chat:tool.exportResource",
    done: "chat:step.wrote",
    doing: "chat:step.toWrite",
    compactSummary: fileOf,
    View: PlaceView,
  },
  todo: {
    icon: ListTodo,
    labelKey: "chat:tool.todo",
    done: "chat:step.todos",
    compactSummary: (_, data) => progressOf(data),
    View: TodoCard,
    staysOpen: true,
  },
  agent: {
    icon: Bot,
    labelKey: "chat:subagent.tab.fallbackTitle",
    compactSummary: ({ description }) => text(description),
  },
  ask_user: { ...asking, labelKey: "chat:tool.ask" },
  ask_form: { ...asking, labelKey: "chat:tool.ask" },
  request_approval: { ...asking, labelKey: "chat:tool.askApproval" },
  switch_mode: {
    icon: ListChecks,
    labelKey: "chat:tool.switchMode",
    done: "chat:step.proposedMode",
    compactSummary: ({ reason }) => text(reason),
    View: AnswersView,
  },
  propose_plan: {
    icon: ListChecks,
    labelKey: "chat:tool.proposePlan",
    compactSummary: ({ plan_name: name }) => text(name),
    View: ProposedPlan,
    standsAlone: true,
  },
});
