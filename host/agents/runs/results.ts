import { basename, isAbsolute, normalize } from "node:path";
import type { RichContentBlock } from "#protocol/agent/messages.ts";
import { isInside } from "../../core/files.ts";
import type { ResourceType } from "#protocol/api/resource.ts";
import type { FinishedCall } from "../contracts.ts";
import { CHANGING_SLIDES } from "../tools/slides.ts";
import { CHANGING_TABLES } from "../tools/tables.ts";

const MAX_RESULTS = 50;
/** How many tabs a turn opens: more would bury what the person had open. */
const MAX_TABS = 3;
/** The tools that write files. */
export const CHANGING = ["write_file", "edit_file"];

const CHANGING_DOCUMENTS = ["create_document", "edit_document", "import_resource"];

interface ChangedFile {
  path: string;
  /** The file's path as the agent named it, from the working folder. */
  named: string;
}

interface ChangedResource {
  type: ResourceType;
  /** The resource's id, in place of a path. */
  path: string;
  title: string;
}

/** What a run leaves behind: it stands below its last words, and among the conversation's tabs. */
export function createResults() {
  let changed: (ChangedFile | ChangedResource)[] = [];
  const add = (latest: ChangedFile | ChangedResource) => {
    changed = [latest, ...changed.filter((known) => known.path !== latest.path)];
  };

  return {
    note({ call, result }: FinishedCall) {
      if (!result.success) return;
      const { path, document_id, table_id, slide_id, title } = result.data;
      if (CHANGING_DOCUMENTS.includes(call.name) && typeof document_id === "string")
        add({ type: "kivdoc", path: document_id, title: String(title) });
      if ([...CHANGING_SLIDES, "import_resource"].includes(call.name) && typeof slide_id === "string")
        add({ type: "kivslide", path: slide_id, title: String(title) });
      // what only tells which records match has changed none
      if (CHANGING_TABLES.includes(call.name) && typeof table_id === "string")
        add({ type: "kivdata", path: table_id, title: String(title) });
      if (typeof path !== "string") return;
      if (call.name === "delete_file")
        changed = changed.filter((known) => "title" in known || !isInside(path, known.path));
      if (!CHANGING.includes(call.name) && call.name !== "export_resource") return;
      const named = typeof call.input.path === "string" ? normalize(call.input.path) : path;
      const isRelative = !isAbsolute(named) && !/^(~|\.\.)/.test(named);
      add({ path, named: isRelative ? named : path });
    },

    /** The latest first. */
    blocks: (): RichContentBlock[] =>
      changed.slice(0, MAX_RESULTS).map((each, place) => {
        const block = "title" in each ? resourceBlock(each) : fileBlock(each);
        return place < MAX_TABS ? { ...block, payload: { ...block.payload, auto_register: true } } : block;
      }),
  };
}

const fileBlock = ({ named }: ChangedFile): RichContentBlock => ({
  type: "norvane_rich_content",
  kind: "file",
  summary: basename(named),
  payload: {
    artifact_kind: "local_file",
    relative_path: named,
    filename: basename(named),
  },
});

const resourceBlock = ({ type, path: resource_id, title }: ChangedResource): RichContentBlock => ({
  type: "norvane_rich_content",
  kind: "resource_ref",
  summary: title,
  payload: { resource_type: type, resource_id, title },
});
