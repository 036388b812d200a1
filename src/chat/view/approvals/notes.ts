/*
 * Gathers the short notes that a person reads next to an action before deciding on it. `notesOn`
 * adds them in a fixed order: zone, reason, what is opened, what is replaced, what is lost, what
 * is lacking. `describeDecisionReason` words the reason, and small tables choose a note's kind or
 * text key. Texts are looked up on each call, so they follow the language set at that moment.
 */
import {
  type DecisionReason,
  type HardlinePattern,
  RISK_CATEGORIES,
  SENSITIVE_CATEGORIES,
} from "#protocol/agent/decisionReason.ts";
import type { ApprovalActionRequest } from "#src/chat/runtime/types.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import i18n from "#src/services/i18n.ts";
import { isWebAddress } from "#src/opening/webTabs.ts";
import { labelled, listed } from "#src/services/phrases.ts";
import { withoutDisguise } from "./plainText.ts";

export interface ActionNote {
  /**
   * "outside": it leaves the workspace. "agent": the agent's own page says so. "replaced": a file is there already. "lost":
   * it can't be undone.
   */
  kind: "reason" | "outside" | "agent" | "replaced" | "lost";
  text: string;
}

type ShowPath = (path: string) => string;

/** What a person should know before they decide, beyond what the action shows by itself. */
export function notesOn(action: ApprovalActionRequest, shortName: ShowPath): ActionNote[] {
  // Shortens first and spells out hidden characters after, so the shortener still gets the path as
  // it is.
  const showPath: ShowPath = (path) => withoutDisguise(shortName(path));
  const { decision_reason: reason, lost_paths: lost = [], workspace_zone: zone } = action;
  // If the arguments hold a path, the notes below needn't repeat it.
  const hasPath = typeof action.arguments["path"] === "string";
  const notes: ActionNote[] = [];
  if (zone === "outside" && hasPath)
    notes.push({ kind: "outside", text: i18n.t("chat:approval.zoneOutside", "工作区外路径") });
  // The action's own reason steps in only where the decision reason gives no text, for example for
  // an unknown category.
  const text = describeDecisionReason(reason, showPath) ?? action.user_visible_reason;
  if (text && !(hasPath && SAID_BY_PATH.includes(reason?.type ?? "")))
    notes.push({ kind: (reason && KINDS[reason.type]) ?? "reason", text });
  // Yields at most one note for web pages and one for files, in order of first appearance. Web
  // addresses skip the path shortener, but hidden characters are spelled out in both.
  for (const [isWeb, opened] of Map.groupBy(action.opens ?? [], isWebAddress)) {
    const label = i18n.t(isWeb ? "chat:approval.field.page" : "chat:contextRef.file");
    notes.push({
      kind: "outside",
      text: labelled(label, listed(opened.map(isWeb ? withoutDisguise : showPath))),
    });
  }
  // Compared with `undefined`, so that a file of 0 lines still gets the wording with a count.
  if (action.replaces)
    notes.push({
      kind: "replaced",
      text:
        action.replaces.lines === undefined
          ? i18n.t("chat:approval.replaces", "将替换现有文件")
          : i18n.t("chat:approval.replacesLines", "将替换现有文件（行数：{{count}}）", {
              count: action.replaces.lines,
            }),
    });
  if (lost.length > 0)
    notes.push({
      kind: "lost",
      text: hasPath
        ? i18n.t("chat:approval.lost", "删除后无法恢复")
        : i18n.t("chat:approval.lostPaths", "删除后无法恢复：{{paths}}", {
            paths: listed(lost.map(showPath)),
          }),
    });
  for (const lack of action.lacks ?? []) notes.push({ kind: "reason", text: i18n.t(LACKS[lack]) });
  return notes;
}

/**
 * Types that aren't listed get the kind "reason".
 */
const KINDS: Partial<Record<DecisionReason["type"], ActionNote["kind"]>> = {
  workspace_out: "outside",
  device_default_ask: "agent",
  operation_switch: "agent",
};

/**
 * `satisfies` checks each value as a text key but keeps the literal types that the lookup by
 * `lack` relies on.
 */
const LACKS = {
  git: "chat:approval.lacks.git",
  box_program: "chat:approval.lacks.box_program",
  box_permission: "chat:approval.lacks.box_permission",
} as const satisfies Record<string, TextKey>;

/** Reasons that tell a path and nothing else. */
const SAID_BY_PATH = ["workspace_out", "destructive_in_workspace_ask"];

/** What may be deleted only with a person's word each time. */
const VITAL = ["delete_workspace", "delete_home", "delete_history"] as const satisfies HardlinePattern[];

/** Why the action needs a person's word; nothing where that is simply the rule. */
function describeDecisionReason(reason: DecisionReason | undefined, showPath: ShowPath): string | undefined {
  if (!reason) return undefined;
  const { t } = i18n;
  switch (reason.type) {
    case "workspace_out": {
      const path = showPath(reason.path);
      return reason.kind === "cwd"
        ? t("chat:approval.reason.workspace_out_cwd", { path })
        : t("chat:approval.reason.workspace_out", { path });
    }
    case "rule_high_risk_allowlist_miss":
      return t("chat:approval.unboxed", "此命令可以访问你的所有文件");
    case "policy_risk_ask": {
      // Looks the category up among the known ones, so a text key is built only from those. Any
      // other gives `undefined`.
      const category = RISK_CATEGORIES.find((known) => known === reason.category);
      return category && t(`chat:approval.risk.${category}`);
    }
    case "hardline_confirm": {
      // Unlike an unknown category, a pattern outside `VITAL` still gets a general sentence.
      const pattern = VITAL.find((known) => known === reason.pattern_name);
      return pattern ? t(`chat:approval.danger.${pattern}`) : t("chat:approval.reason.hardline_confirm");
    }
    case "sensitive_in_ask": {
      const category = SENSITIVE_CATEGORIES.find((known) => known === reason.category);
      return category && t(`chat:approval.sensitive.${category}`);
    }
    case "mcp_default_ask":
      return reason.server
        ? t("chat:approval.reason.mcp_default_ask", { server: reason.server })
        : t("chat:approval.reason.mcp_default_ask_no_server");
    case "destructive_in_workspace_ask":
      return t("chat:approval.reason.destructive_in_workspace_ask", { path: showPath(reason.path) });
    case "device_default_ask":
    case "operation_switch":
      return t("chat:approval.askedByAgent", "这个 AI 分身被设为每次都询问");
    case "object_write_ask":
    case "bash_too_complex":
    case "bash_parse_unavailable":
      // The text key ends in the type's own name, so renaming a type means renaming its text too.
      return t(`chat:approval.reason.${reason.type}`);
    default:
      // “in the workspace” goes without saying, and the others ask nobody
      return undefined;
  }
}
