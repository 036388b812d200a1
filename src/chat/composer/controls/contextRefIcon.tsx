/*
 * Picks the icon for a reference by its type and draws it hidden from screen readers.
 */
import {
  FileCode,
  FileText,
  Folder,
  Globe,
  Link2,
  type LucideIcon,
  MessageSquare,
  Plug,
  Presentation,
  SquareTerminal,
  Table2,
} from "lucide-react";

/**
 * Partial makes a lookup possibly undefined, so an unlisted type has to be handled; the component
 * falls back to the link icon.
 */
const ICONS: Partial<Record<string, LucideIcon>> = {
  table: Table2,
  table_selection: Table2,
  field: Table2,
  document: FileText,
  doc_selection: FileText,
  file: FileText,
  code_file: FileCode,
  code_selection: FileCode,
  folder: Folder,
  webpage: Globe,
  web_selection: Globe,
  web_annotation: Globe,
  slide: Presentation,
  conversation_reference: MessageSquare,
  group_message: MessageSquare,
  mcp_server: Plug,
  terminal_session: SquareTerminal,
};

/** Of what a person points the agent to. */
export function ContextRefIcon({ type }: { type: string }) {
  const Icon = ICONS[type] ?? Link2;
  return <Icon size={14} aria-hidden />;
}
