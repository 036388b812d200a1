/*
 * Tells the shell how a subagent's tab is loaded, drawn, named and closed. The pane is built from
 * the tab's id, which is the run's id, and from the parent conversation in its meta. Closing a tab
 * whose subagent is still at work asks first.
 */
import { Bot } from "lucide-react";
import { createElement } from "react";
import { text } from "#src/bridge/values.ts";
import { isSubagentAtWork } from "#src/chat/runtime/subagents.ts";
import i18n from "#src/services/i18n.ts";
import { inSentences } from "#src/services/phrases.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { late } from "#src/ui/late.ts";
import { notify } from "#src/ui/notify.ts";
import { SUBAGENT_TAB } from "./openSubagentTab.ts";

/**
 * The prefetch and the late component share this loader, so both ask for the same module.
 */
const load = () => import("./subagentPane.tsx");
const SubagentPane = late(load);

/**
 * A function, so that the words are looked up when they are needed and not when the module loads.
 */
const fallback = () => i18n.t("chat:subagent.tab.fallbackTitle", "子 Agent");

export function registerSubagentTabs(): void {
  contextRegistry.register({
    type: SUBAGENT_TAB,
    appId: "chat",
    displayLabel: "Subagent",
    displayEmoji: "🤖",
    prefetch: load,
    // With the run's id as key, another subagent in the same place starts with fresh state.
    renderPane: ({ id, title, meta }, { tabScopeKey }) =>
      createElement(SubagentPane, {
        key: id,
        subagentRunId: id,
        parentSessionId: text(meta?.["parentSessionId"]) ?? "",
        title,
        tabScopeKey,
      }),
    getTabLabel: ({ title }) => title || fallback(),
    getTabIcon: () => createElement(Bot, { size: 14 }),
    beforeClose({ id, title }, _context, next) {
      if (!isSubagentAtWork(id)) return true;
      // Of the tabs in `next`, only subagents still at work count; at 0 the second sentence is
      // left out.
      const count = next.filter(
        ({ type, id: other }) => type === SUBAGENT_TAB && isSubagentAtWork(other),
      ).length;
      return notify.confirm({
        title: i18n.t("chat:subagent.tab.closeRunningConfirm.title", "关闭子 Agent 标签"),
        description: inSentences(
          i18n.t("chat:subagent.tab.closeRunningConfirm.detail", {
            defaultValue: "关闭标签不会停止「{{name}}」的执行。如需停止，请先点取消按钮。",
            name: title || fallback(),
          }),
          count > 0 &&
            i18n.t("chat:subagent.tab.closeRunningConfirm.more", "还有 {{count}} 个标签待确认。", { count }),
        ),
        cancelLabel: i18n.t("chat:subagent.tab.closeRunningConfirm.cancel", "保留标签"),
        confirmLabel: i18n.t("chat:subagent.tab.closeRunningConfirm.confirm", "仅关闭标签"),
        destructive: true,
      });
    },
  });
}
