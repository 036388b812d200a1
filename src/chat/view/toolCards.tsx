import {
  CircleQuestionMark,
  FilePen,
  FilePlus2,
  FileSearch,
  FileText,
  Folder,
  ListTodo,
  type LucideIcon,
  type LucideProps,
  Search,
  SquareTerminal,
  Trash2,
  Wrench,
} from "lucide-react";
import { createElement } from "react";
import type { TextKey } from "#src/locales/textKey.ts";
import i18n from "#src/services/i18n.ts";

/** How a tool shows itself to people. */
export interface ToolCard {
  icon: LucideIcon;
  /** What it does, as on a button: “Run command”. */
  name: TextKey;
}

const cards = new Map<string, ToolCard>();

/** A later registration takes the place of an earlier one. */
export function registerToolCards(added: Record<string, ToolCard>): void {
  for (const [toolName, card] of Object.entries(added)) cards.set(toolName, card);
}

export const ToolIcon = ({ toolName, ...rest }: LucideProps & { toolName: string }) =>
  createElement(cards.get(toolName)?.icon ?? Wrench, { size: 16, "aria-hidden": true, ...rest });

/** A tool that nobody has named goes by its own name. */
export function getToolDisplayName(toolName: string): string {
  const card = cards.get(toolName);
  return card ? i18n.t(card.name) : toolName;
}

registerToolCards({
  run_terminal_command: { icon: SquareTerminal, name: "chat:tool.runCommand" },
  read_terminal: { icon: SquareTerminal, name: "chat:tool.readOutput" },
  stop_terminal: { icon: SquareTerminal, name: "chat:tool.stopCommand" },
  read_file: { icon: FileText, name: "chat:tool.readFile" },
  write_file: { icon: FilePlus2, name: "chat:tool.writeFile" },
  edit_file: { icon: FilePen, name: "chat:tool.editFile" },
  delete_file: { icon: Trash2, name: "chat:tool.deleteFile" },
  list_directory: { icon: Folder, name: "chat:tool.listFolder" },
  glob_search: { icon: FileSearch, name: "chat:tool.findFiles" },
  grep_search: { icon: Search, name: "chat:tool.searchFiles" },
  todo: { icon: ListTodo, name: "chat:tool.todo" },
  ask_user: { icon: CircleQuestionMark, name: "chat:tool.ask" },
  ask_form: { icon: CircleQuestionMark, name: "chat:tool.ask" },
  request_approval: { icon: CircleQuestionMark, name: "chat:tool.askApproval" },
});
