/*
 * Maps the type of a context reference to a small icon, hidden from screen readers because it says
 * nothing by itself.
 */
import {
  Bot,
  File,
  FileCode,
  FileText,
  Folder,
  Globe,
  Link2,
  ListChecks,
  type LucideIcon,
  MessagesSquare,
  Plug,
  Presentation,
  SquareTerminal,
  Table2,
  Video,
} from "lucide-react";
import { SHARED_MATERIAL } from "#protocol/agent/sharedTask.ts";

/**
 * Partial makes a lookup possibly undefined, which forces the fallback below. Related types share
 * an icon on purpose of the table's shape: table, table_selection and field all give Table2.
 */
const ICONS: Partial<Record<string, LucideIcon>> = {
  plan: ListChecks,
  table: Table2,
  table_selection: Table2,
  field: Table2,
  document: FileText,
  doc_selection: FileText,
  memo: FileText,
  code_file: FileCode,
  code_selection: FileCode,
  file: File,
  [SHARED_MATERIAL]: File,
  folder: Folder,
  webpage: Globe,
  web_selection: Globe,
  web_annotation: Globe,
  site: Globe,
  slide: Presentation,
  video: Video,
  conversation_reference: MessagesSquare,
  group_message: MessagesSquare,
  mcp_server: Plug,
  terminal_session: SquareTerminal,
  desktop_device: Bot,
};

/** The sign of what a person points the agent to, while they write and in what they have sent. */
export function ContextRefIcon({ type }: { type: string }) {
  // A type without an entry gets the plain link sign, so new types draw without a change here.
  const Icon = ICONS[type] ?? Link2;
  return <Icon size={14} aria-hidden />;
}
