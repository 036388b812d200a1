import type { ApprovalScope, DecisionReason } from "./decisionReason.ts";
import type { AgentMode, Asker } from "./operations.ts";

/** What stops a run until a person has answered: actions to approve, or questions of the agent. */

export type RiskLevel = "safe" | "review" | "high";

/** All calls of one model message that need a person's word. */
export interface ApprovalRequest {
  batch_id: string;
  message_id: string;
  interaction_type: "review";
  blocking_policy: "hard";
  runtime_mode: "interactive";
  /** When the run stopped to ask, in seconds since 1970. */
  interrupted_at: number;
  action_requests: ApprovalAction[];
  message?: string;
  /** When the question runs out, in milliseconds. */
  expires_at?: number;
}

export interface ApprovalAction {
  request_id: string;
  tool_call_id: string;
  tool_name: string;
  tool_input: Record<string, unknown>;
  /** What the action will do, where the input alone doesn't say it. */
  description?: string;
  /** What the action deletes for good: the file history can't bring it back. */
  lost_paths?: string[];
  /** Files and web addresses that a yes opens, beyond the one that the input is about: the person is asked for these, too. */
  opens?: string[];
  /** The file that stands where a whole one is to be written; its text only when it is short and no secret. */
  replaces?: { bytes: number; lines?: number; text?: string };
  /**
   * What the computer lacks to make the action less dangerous; "box_permission": its system forbids boxes for commands.
   */
  lacks?: ("git" | "box_program" | "box_permission")[];
  decision_reason: DecisionReason;
  user_visible_reason?: string;
  risk_level: RiskLevel;
  workspace_zone: "inside" | "outside";
  allowed_scopes: ApprovalScope[];
  /** The folder that `addFolder` of the decision opens; absent where none can be opened. */
  addable_folder?: string;
  /** Who gets to know what comes of the action, besides the person. */
  asked_by?: Asker;
  /** The subagent that makes the call, if one does. */
  subagent_context?: { label: string; parent_tool_call_id: string };
}

/** A person's word on one action of a batch; actions without one count as rejected. */
export interface ApprovalDecision {
  requestId: string;
  outcome: "approve" | "reject";
  /** How long the decision holds: one of the action's allowed scopes; "once" when absent. */
  scope?: ApprovalScope;
  /** The person's reason, for the model; 500 characters at most. */
  reason?: string;
  /** Whether to open the folder outside of the workspace to the agent from now on. */
  addFolder?: boolean;
}

export const MAX_REASON_LENGTH = 500;

interface QuestionBase {
  request_id: string;
  interrupt_id: string;
  tool_call_id: string;
  message_id: string;
  title?: string;
  message?: string;
  /** Whether the question can be skipped: "soft" means that sending a new message does. */
  blocking_policy: "soft" | "hard";
}

export interface ChoiceRequest extends QuestionBase {
  questions: ChoiceQuestion[];
}

export interface ChoiceQuestion {
  id: string;
  prompt: string;
  header?: string;
  options: { id: string; label: string; description?: string }[];
  allow_multiple?: boolean;
}

export interface FormRequest extends QuestionBase {
  fields: Record<string, unknown>[];
  addons?: Record<string, unknown>[];
  form_mode?: "fields" | "text_fallback";
  submit_label?: string;
}

export interface ConfirmationRequest extends QuestionBase {
  rationale: string;
  risk_level: RiskLevel;
  details?: Record<string, unknown> | string;
  submit_label?: string;
  decline_label?: string;
}

/** The agent proposes to go on in another mode; `executeModeSwitch` takes the answer. */
export interface ModeSwitchRequest extends QuestionBase {
  /** The same as `request_id`. */
  proposal_id: string;
  session_id: string;
  target_mode_id: AgentMode;
  from_mode_id: AgentMode;
  reason: string;
}

export type AccessBarrierKind = "login_wall" | "captcha" | "paywall" | "unknown_wall";

/** A web page that the agent can't get past by itself. */
export interface AccessBarrierRequest {
  request_id: string;
  tool_call_id?: string;
  barrier: {
    kind?: AccessBarrierKind;
    /** Where the person finds the page. */
    url?: string;
    domain?: string;
    reason?: string;
    tabId?: string;
    /** What the person can choose from; all when absent. */
    actions?: string[];
  };
  /** When the question runs out, in milliseconds. */
  expires_at?: number;
}

/** How the host took an answer: the first one counts, whichever window it came from. */
export type InteractionOutcome = "resolved" | "already_handled" | "not_found";

/** What a field of a form can be that an agent makes up; a "group" holds others. */
export const FORM_FIELD_TYPES = [
  "input",
  "textarea",
  "number",
  "select",
  "multiselect",
  "switch",
  "slider",
  "color",
  "date",
  "upload",
] as const;
