/*
 * Draws the parts of the snapshot dialog: the groups of its navigation and one row for each tool
 * or message. The three exported rows differ in their summary line and in what they pass as
 * details; Row does the opening and the printing for all of them. Open states live in the single
 * group or row, so the dialog neither knows nor resets them.
 */
import { ChevronRight } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { ModelRequestRecord } from "#protocol/agent/modelRequests.ts";
import { isRecord } from "#src/bridge/values.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { Badge } from "#src/ui/badge.tsx";
import { cx } from "#src/ui/className.ts";

export interface SnapshotNavGroupProps {
  id: string;
  label: string;
  /**
   * Zero is shown, too; only undefined leaves the badge out.
   */
  badge?: number;
  isActive: boolean;
  /**
   * Counts on the first render only; after that the group keeps its own state.
   */
  startsOpen?: boolean;
  onNavigate: (id: string) => void;
  children?: ReactNode;
}

/** One part of a request, which a press brings into view. */
export function SnapshotNavGroup({
  id,
  label,
  badge,
  isActive,
  startsOpen = true,
  onNavigate,
  children,
}: SnapshotNavGroupProps) {
  const [isOpen, setOpen] = useState(startsOpen);
  // A press on the label opens the group but never closes it, so that a jump doesn't hide the
  // entries. Only the arrow closes.
  const navigate = () => {
    if (children) setOpen(true);
    onNavigate(id);
  };
  // Arrow and label are two buttons side by side because a button must not contain another. A
  // group without children gets a spacer of the arrow's width, which keeps the labels in line.
  return (
    <div>
      <div className={cx("flex h-7 items-center rounded-control", isActive && "bg-selected font-semibold")}>
        {children ? (
          <button
            type="button"
            aria-label={label}
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
            className="flex w-6 justify-center"
          >
            <ChevronRight size={12} aria-hidden className={cx(isOpen && "rotate-90")} />
          </button>
        ) : (
          <span className="w-6" />
        )}
        <button type="button" onClick={navigate} className="min-w-0 flex-1 truncate text-left">
          {label}
        </button>
        {badge !== undefined && <span className="px-2 text-xs text-faint tabular-nums">{badge}</span>}
      </div>
      {isOpen && children}
    </div>
  );
}

interface SnapshotToolRowProps {
  tool: ModelRequestRecord["tools"][number];
  register: (id: string, element: HTMLElement | null) => void;
}

export function SnapshotToolRow({
  tool: { name, description, inputSchema },
  register,
}: SnapshotToolRowProps) {
  // An empty schema such as {} has nothing to show, so its row gets no details and can't be
  // opened.
  const hasSchema = isRecord(inputSchema) && Object.keys(inputSchema).length > 0;
  // The dialog's navigation builds the same "nav-tool-" id from the name; change both together, or
  // the jump finds no element.
  return (
    <div ref={(element) => register(`nav-tool-${name}`, element)}>
      <Row details={hasSchema ? inputSchema : undefined}>
        <span className="shrink-0 font-mono text-sm">{name}</span>
        <span className="truncate text-muted">{description}</span>
      </Row>
    </div>
  );
}

/** A message of a request, as the model read it. */
export function SentMessageRow({
  message: { role, content },
  index,
}: {
  message: ModelRequestRecord["messages"][number];
  index: number;
}) {
  return (
    <Row details={content}>
      <Place index={index} role={role} />
      <span className="truncate">{typeof content === "string" ? content : JSON.stringify(content)}</span>
    </Row>
  );
}

/** A message as the server keeps it. */
export function CloudMessageRow({ message, index }: { message: ChatMessage; index: number }) {
  const { role, message_kind = "llm", content = "" } = message;
  // Widened to a plain record so that fields can be looked up by the names in FIELDS. It takes the
  // default for message_kind but not the one for content: missing content is null in the details
  // while the line says "(empty content)".
  const known: Record<string, unknown> = { ...message, message_kind };
  // Each listed field appears, in the order of FIELDS, with null for what the message lacks.
  // Fields outside the list are left out.
  const record = Object.fromEntries(FIELDS.map((name) => [name, known[name] ?? null]));
  return (
    <Row details={record}>
      <Place index={index} role={role} />
      <Badge>{message_kind}</Badge>
      <span className="truncate">{content.trim() || "(empty content)"}</span>
    </Row>
  );
}

/**
 * Plain strings that aren't checked against ChatMessage: a misspelt name shows up as null, not as
 * a type error.
 */
const FIELDS = [
  "id",
  "role",
  "message_kind",
  "client_event_id",
  "agent_run_id",
  "model_id",
  "created_at",
  "updated_at",
  "content",
  "content_blocks_json",
  "metadata",
  "attachments_json",
  "checkpoint_hash",
  "diff_summary",
  "error_code",
];

/**
 * Counts from zero, so the first message is #0.
 */
const Place = ({ index, role }: { index: number; role: string }) => (
  <>
    <span className="shrink-0 text-faint tabular-nums">#{index}</span>
    <Badge>{role}</Badge>
  </>
);

/** A row in one line; a press shows all of it as JSON. */
function Row({ details, children }: { details: unknown; children: ReactNode }) {
  const [isOpen, setOpen] = useState(false);
  // Only undefined means that there is nothing to open; null or an empty string still opens. A row
  // that can't open keeps an invisible arrow, so that its text lines up with the others.
  const canOpen = details !== undefined;
  return (
    <>
      <button
        type="button"
        disabled={!canOpen}
        aria-expanded={canOpen ? isOpen : undefined}
        onClick={() => setOpen(!isOpen)}
        className="flex h-7 w-full items-center gap-2 rounded-control px-1 text-left enabled:hover:bg-hover"
      >
        <ChevronRight
          size={12}
          aria-hidden
          className={cx("shrink-0", isOpen && "rotate-90", !canOpen && "invisible")}
        />
        {children}
      </button>
      {isOpen && (
        <pre className="mb-2 ml-6 max-h-96 overflow-auto rounded-card border border-line bg-sunken px-3 py-2 font-mono text-sm whitespace-pre-wrap">
          {typeof details === "string" ? details : JSON.stringify(details, null, 2)}
        </pre>
      )}
    </>
  );
}
