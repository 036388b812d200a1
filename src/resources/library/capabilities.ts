/*
 * Holds a fixed table of example scenarios and agent commands for documents and tables, each with
 * an icon. It carries only keys and names; no texts for display are here. The types restrict what
 * may be listed, and the table is checked against them when compiled.
 */
import {
  ChartColumn,
  FileInput,
  FileOutput,
  FilePlus,
  FileSearch,
  FileText,
  Link2,
  type LucideIcon,
  PencilLine,
  Search,
  Sigma,
  SpellCheck,
  Table2,
  TableProperties,
} from "lucide-react";

/** What agents do well with documents and tables, for whoever doesn't know what to ask. */

interface Scenario {
  /**
   * A closed set: a new scenario has to be added here before the table below accepts it.
   */
  key:
    | "docCreate"
    | "docSummarize"
    | "docReport"
    | "docPolish"
    | "tableBuild"
    | "tableImport"
    | "tableAnalyze"
    | "tableModel";
  Icon: LucideIcon;
}

/** A tool of agents, by the name that they know. */
interface Command {
  /**
   * These are the agents' own names for the tools, so they have to match exactly and aren't for
   * translation.
   */
  name:
    | "find_resources"
    | "read_document"
    | "create_document"
    | "edit_document"
    | "import_resource"
    | "export_resource"
    | "list_tables"
    | "create_table"
    | "add_fields"
    | "sql_query"
    | "update_by_filter"
    | "import_table_file";
  Icon: LucideIcon;
}

export interface Capabilities {
  scenarios: readonly Scenario[];
  commands: readonly Command[];
}

/**
 * The keys are resource types; presentations and plain files have no entry. The closing "as const
 * satisfies" checks the shape but keeps the exact keys, so the type knows just these two.
 */
export const CAPABILITIES = {
  kivdoc: {
    scenarios: [
      { key: "docCreate", Icon: FilePlus },
      { key: "docSummarize", Icon: FileText },
      { key: "docReport", Icon: ChartColumn },
      { key: "docPolish", Icon: SpellCheck },
    ],
    commands: [
      { name: "find_resources", Icon: Search },
      { name: "read_document", Icon: FileSearch },
      { name: "create_document", Icon: FilePlus },
      { name: "edit_document", Icon: PencilLine },
      { name: "import_resource", Icon: FileInput },
      { name: "export_resource", Icon: FileOutput },
    ],
  },
  kivdata: {
    scenarios: [
      { key: "tableBuild", Icon: Table2 },
      { key: "tableImport", Icon: FileInput },
      { key: "tableAnalyze", Icon: Sigma },
      { key: "tableModel", Icon: Link2 },
    ],
    commands: [
      { name: "list_tables", Icon: Search },
      { name: "create_table", Icon: Table2 },
      { name: "add_fields", Icon: TableProperties },
      { name: "sql_query", Icon: Sigma },
      { name: "update_by_filter", Icon: PencilLine },
      { name: "import_table_file", Icon: FileInput },
    ],
  },
} as const satisfies Record<string, Capabilities>;
