/*
 * Draws one requested action for the approval card, along with small controls that the card also
 * places by itself. The row holds no choice of its own: it reads a `Choice` from its props and
 * sends changes through `onChoose`, and the caller merges them. A missing choice takes the switch,
 * the scope menu and the reason field away, whereas an empty one shows the controls with nothing
 * picked. Notes about the action come from `notesOn`. The explanation, the subagent's label and
 * the names of those asking pass through `withoutDisguise` before they are rendered.
 */
import {
  Bot,
  Check,
  ChevronDown,
  CornerDownRight,
  FilePen,
  FolderOutput,
  FolderPlus,
  Puzzle,
  TriangleAlert,
  Users,
  X,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ApprovalScope } from "#protocol/agent/decisionReason.ts";
import { MAX_REASON_LENGTH } from "#protocol/agent/interactions.ts";
import type { ApprovalActionRequest } from "#src/chat/runtime/types.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Textarea } from "#src/ui/input.tsx";
import { Menu, MenuContent, MenuRadioGroup, MenuRadioItem, MenuTrigger } from "#src/ui/menu.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { toast } from "#src/ui/toast.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { focusAfterPress } from "../focusAfterPress.ts";
import { messageOfCall } from "../messageOfCall.ts";
import { getToolDisplayName, ToolIcon } from "#src/chat/runtime/toolCards.tsx";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { openAgentMemory } from "#src/spaces/agentMemoryFocus.ts";
import { ActionPreview } from "./actionPreview.tsx";
import type { Choice } from "./decisions.ts";
import { type ActionNote, notesOn } from "./notes.ts";
import { withoutDisguise } from "./plainText.ts";

export interface ApprovalActionRowProps {
  action: ApprovalActionRequest;
  sessionId: string;
  /** What the person has chosen for the action. Without it the row has no controls of its own. */
  choice: Choice | undefined;
  isDisabled: boolean;
  /** Whether the person may allow it here; false on another device than the agent's. */
  canAllow: boolean;
  showPath: (path: string) => string;
  /**
   * Receives only the fields that change, such as `{ scope: "thread" }`. A caller that put this in
   * place of its whole choice would lose the outcome and the reason.
   */
  onChoose: (choice: Choice) => void;
}

/** One action: what it is, what it would do, why it needs a word, and the choice. */
export function ApprovalActionRow({
  action,
  sessionId,
  choice,
  isDisabled,
  canAllow,
  showPath,
  onChoose,
}: ApprovalActionRowProps) {
  const { t } = useTranslation("chat");
  const {
    tool_name: toolName,
    arguments: input,
    addable_folder: folder,
    subagent_context: subagent,
  } = action;
  const name = getToolDisplayName(toolName);
  // The tool's arguments have no fixed shape here, so the type is tested before rendering. An
  // explanation that is missing, empty or not a string draws nothing.
  const explanation = input["explanation"];
  // With "reject" the scope menu and the folder button go and the reason field comes. The folder
  // button is a yes in itself: a first press sends approve with `addFolder: true`, a second one
  // approve with `addFolder: false`, so taking the folder back leaves the action allowed. Without
  // a choice there is no pressed state to show, and the card submits that press at once.
  return (
    <li className="px-3 pt-1.5 pb-3">
      <div className="flex min-h-7 flex-wrap items-center gap-x-2">
        <ToolIcon toolName={toolName} className="shrink-0 text-muted" />
        <h3 className="font-semibold">{name}</h3>
        {action.risk_level === "high" && <Badge tone="danger">{t("approval.highRisk", "高风险")}</Badge>}
        {choice && (
          <div className="ml-auto flex items-center gap-1">
            {choice.outcome !== "reject" && (
              <ScopeMenu action={action} scope={choice.scope} onChange={(scope) => onChoose({ scope })} />
            )}
            <Outcomes name={name} choice={choice} isDisabled={isDisabled} onChoose={onChoose} />
          </div>
        )}
      </div>
      <div className="ml-6">
        <ActionPreview toolName={toolName} input={input} showPath={showPath} replaces={action.replaces} />
        {typeof explanation === "string" && explanation && (
          // the agent's words: they must not stand for the action, nor push it away
          <p className="mt-1 line-clamp-2 [overflow-wrap:anywhere] text-muted">
            {withoutDisguise(explanation)}
          </p>
        )}
        {notesOn(action, showPath).map((note) => (
          <Note key={note.text} note={note} />
        ))}
        {folder && canAllow && choice?.outcome !== "reject" && (
          <Tooltip content={folder}>
            <Button
              variant="link"
              size="small"
              className="-ml-2"
              disabled={isDisabled}
              aria-pressed={choice ? choice.addFolder === true : undefined}
              icon={choice?.addFolder ? <Check size={14} /> : <FolderPlus size={14} />}
              onClick={() => onChoose({ outcome: "approve", addFolder: !choice?.addFolder })}
            >
              {t("approval.addFolderAndAllow", "添加 {{name}} 文件夹并允许", { name: nameOf(folder) })}
            </Button>
          </Tooltip>
        )}
        {action.asked_by && (
          <p className="mt-1 flex items-center gap-1 text-sm text-muted">
            {action.asked_by.userId ? <Users size={14} aria-hidden /> : <Puzzle size={14} aria-hidden />}
            {action.asked_by.group
              ? t("asker.inGroup", "「{{name}}」在「{{group}}」中提问，群里所有人都会看到回答", {
                  name: withoutDisguise(action.asked_by.name),
                  group: withoutDisguise(action.asked_by.group.name),
                })
              : t("asker.getsAnswer", "「{{name}}」在提问，并会收到结果", {
                  name: withoutDisguise(action.asked_by.name),
                })}
          </p>
        )}
        {subagent && <SubagentSourceLink context={subagent} sessionId={sessionId} />}
        {choice?.outcome === "reject" && (
          <div className="mt-1.5">
            <ReasonField
              value={choice.reason}
              isDisabled={isDisabled}
              onChange={(reason) => onChoose({ reason })}
            />
          </div>
        )}
      </div>
    </li>
  );
}

interface SubagentSourceLinkProps {
  context: NonNullable<ApprovalActionRequest["subagent_context"]>;
  sessionId: string;
}

/** The subagent that asks, and the way to where it was given its work. */
function SubagentSourceLink({ context, sessionId }: SubagentSourceLinkProps) {
  const { t } = useTranslation("chat");
  // The id of the call can be absent. The words then stand as plain text, since a button would
  // have nowhere to lead.
  const { label, parentToolCallId: callId } = context;
  // `||` matters here, as `??` would let an empty string through: a label made only of blanks has
  // to end in the fallback too.
  const words = t("approval.subagentSource", "来自子 Agent：{{label}}", {
    label: withoutDisguise(label.trim()) || t("approval.subagentSourceFallback", "子 Agent"),
  });
  // The message is looked up on the press, not while rendering, so the result fits the
  // conversation as it stands then. `getState()` reaches the setter without subscribing this link
  // to the store.
  const show = (id: string) => {
    const messageId = messageOfCall(sessionId, id);
    if (messageId) useChatStore.getState().setScrollTarget(messageId);
    else toast.info(t("approval.subagentSourceLocateMissing", "找不到对应工具调用，可能已被清理"));
  };
  return (
    <p className="mt-1 flex items-center gap-1 text-sm text-muted">
      <CornerDownRight size={14} aria-hidden className="shrink-0" />
      {callId ? (
        <button
          type="button"
          onClick={() => show(callId)}
          className="truncate text-left hover:text-foreground hover:underline"
        >
          {words}
        </button>
      ) : (
        words
      )}
    </p>
  );
}

/**
 * Longest folder name on the button, counted in UTF-16 code units with the ellipsis included.
 */
const FOLDER_LENGTH = 28;

function nameOf(folder: string): string {
  // Where `fileNameOf` gives an empty name, the whole path stands in, so the button still says
  // which folder it means.
  const name = fileNameOf(folder) || folder;
  // A name of 40 units keeps its first 27 and gets the ellipsis, 28 in all. A name of exactly 28
  // stays whole.
  return name.length > FOLDER_LENGTH ? `${name.slice(0, FOLDER_LENGTH - 1)}…` : name;
}

/**
 * The switch between allowing and refusing in a row. It is controlled: what it shows comes from
 * `choice`, so a press that the card turns down leaves it as it was.
 */
function Outcomes({
  name,
  choice: { outcome },
  isDisabled,
  onChoose,
}: Pick<ApprovalActionRowProps, "isDisabled" | "onChoose"> & { name: string; choice: Choice }) {
  const { t } = useTranslation("chat");
  const isOn = (one: Choice["outcome"], color: string) => (outcome === one ? color : undefined);
  // A change of side also sends `addFolder: false`, because the card merges fields and would
  // otherwise keep the old value. After the folder button the choice is approve with `addFolder:
  // true`; switching to reject makes it reject with `addFolder: false`, and going back to approve
  // doesn't bring the folder back.
  return (
    <SegmentedControl
      aria-label={name}
      // none is chosen in advance
      value={outcome ?? ("" as "approve")}
      disabled={isDisabled}
      onValueChange={(next) => onChoose({ outcome: next, addFolder: false })}
      options={[
        {
          value: "approve",
          label: t("review.approved", "允许"),
          icon: <Check size={14} aria-hidden className={isOn("approve", "text-success")} />,
        },
        {
          value: "reject",
          label: t("review.rejected", "拒绝"),
          icon: <X size={14} aria-hidden className={isOn("reject", "text-danger")} />,
        },
      ]}
    />
  );
}

/**
 * The `Record` type makes the compiler ask for a text as soon as `ApprovalScope` gains a member.
 */
const SCOPES: Record<ApprovalScope, TextKey> = {
  once: "chat:review.scopeOnce",
  thread: "chat:review.scopeThread",
  always: "chat:review.scopeAlways",
};

export interface ScopeMenuProps {
  action: ApprovalActionRequest;
  /**
   * Undefined until the person picks one; the menu then shows the first allowed scope.
   */
  scope: ApprovalScope | undefined;
  onChange: (scope: ApprovalScope) => void;
}

/** Chooses how long a yes counts. */
export function ScopeMenu({
  action: { allowed_scopes: scopes = ["once"] },
  scope = scopes[0] ?? "once",
  onChange,
}: ScopeMenuProps) {
  const { t } = useTranslation("chat");
  // One scope or none leaves nothing to choose, and absent `allowed_scopes` count as `["once"]`,
  // so the menu is hidden there too. With `["thread", "always"]` and no scope the menu shows
  // "thread", but that is display only: `onChange` hasn't run, so the choice still has no scope.
  if (scopes.length < 2) return null;
  return (
    <Menu>
      <MenuTrigger>
        <Button variant="quiet" size="small">
          {t(SCOPES[scope])}
          <ChevronDown size={12} aria-hidden className="text-faint" />
        </Button>
      </MenuTrigger>
      <MenuContent align="end">
        <MenuRadioGroup value={scope} onValueChange={(next) => onChange(next as ApprovalScope)}>
          {scopes.map((one) => (
            <MenuRadioItem key={one} value={one}>
              {t(SCOPES[one])}
            </MenuRadioItem>
          ))}
        </MenuRadioGroup>
      </MenuContent>
    </Menu>
  );
}

export interface ReasonFieldProps {
  value: string | undefined;
  isDisabled: boolean;
  onChange: (reason: string) => void;
  /**
   * Without this handler Enter isn't intercepted. The rows leave it out, since there the card's
   * own buttons submit; the footer for a lone action uses it to send the refusal.
   */
  onEnter?: () => void;
  onEscape?: () => void;
}

/** What the agent is told with a no. */
export function ReasonField({ value = "", isDisabled, onChange, onEnter, onEscape }: ReasonFieldProps) {
  const { t } = useTranslation("chat");
  const placeholder = t("review.rejectionPlaceholder", "可选：告诉 Agent 为什么拒绝（最多 500 字）");
  // The limit is kept by cutting on each change, so a long pasted text loses its end and isn't
  // refused as a whole. The placeholder doubles as the accessible name because the field has no
  // visible label.
  return (
    <Textarea
      ref={focusAfterPress}
      autoGrow
      rows={1}
      value={value}
      disabled={isDisabled}
      placeholder={placeholder}
      aria-label={placeholder}
      onChange={({ target }) => onChange(target.value.slice(0, MAX_REASON_LENGTH))}
      onEnter={(event) => {
        if (!onEnter || event.shiftKey) return;
        // Keeps the Enter that submits from also putting a line break into the reason. With Shift
        // the handler has returned before this, so the line break goes in.
        event.preventDefault();
        onEnter();
      }}
      onEscape={onEscape}
    />
  );
}

/**
 * Look of a note by its kind. A null `Icon` means the text stands alone.
 */
const NOTES = {
  reason: { Icon: null, color: "text-muted" },
  agent: { Icon: Bot, color: "text-muted" },
  outside: { Icon: FolderOutput, color: "text-warning" },
  replaced: { Icon: FilePen, color: "text-warning" },
  lost: { Icon: TriangleAlert, color: "text-danger" },
};

function Note({ note: { kind, text } }: { note: ActionNote }) {
  // `Icon` has to keep its capital letter: JSX takes a lowercase tag for an HTML element, not for
  // a variable.
  const { Icon, color } = NOTES[kind];
  return (
    <p className={cx("mt-1 text-sm [overflow-wrap:anywhere]", color)}>
      {Icon && <Icon size={14} aria-hidden className="mr-1 inline align-[-2px]" />}
      {text}
      {kind === "agent" && <AgentLink />}
    </p>
  );
}

/** The way to where it says what the agent may do. The question waits meanwhile. */
function AgentLink() {
  const { t } = useTranslation("chat");
  // The selector picks out just the agent's id, so other changes to the session don't render the
  // link again.
  const agentId = useChatStore(
    ({ currentSessionId, getSessionById }) => getSessionById(currentSessionId ?? "")?.agent_id,
  );
  // Without a known agent there is nothing to open, and the note stays as text.
  if (!agentId) return null;
  return (
    <Button variant="link" size="small" onClick={() => openAgentMemory({ agentId })}>
      {t("approval.openAgent", "更改")}
    </Button>
  );
}
