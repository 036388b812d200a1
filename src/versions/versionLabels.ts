/*
 * Gathers the panel's translated texts in one object, so that code outside React, such as the
 * functions that tell times and editors, can take them as a plain argument. Most entries are
 * finished strings; those that depend on a number are functions or keep a "{count}" to be filled
 * in later. The type adds two optional functions that replace the telling of times altogether.
 */
import { useMemo } from "react";
import { useTranslation } from "react-i18next";

/**
 * The return type of the hook is the list of labels, so a text added there is part of this type at
 * once.
 */
export type VersionPanelLabels = ReturnType<typeof useVersionPanelLabels> & {
  /** Tells a time, instead of what the panel says of it. */
  formatRelativeTime?: (time: string) => string;
  /**
   * The same for the heading above a day's versions. It is asked before the time is parsed, so it
   * also gets texts that are no time.
   */
  formatTimeSectionLabel?: (time: string) => string;
};

/** What the panel says. Those who show something else with it give it other words. */
export function useVersionPanelLabels() {
  const { t } = useTranslation("collab");
  // The object stays the same until t changes, so it can be a dependency of other hooks. For
  // versionCount the text "{count}" is itself put in as the count: "共 {{count}} 个版本" becomes "共
  // {count} 个版本", with the place still open.
  return useMemo(
    () => ({
      title: t("version.title", "版本历史"),
      allVersions: t("version.all", "全部"),
      namedVersions: t("version.named", "命名版本"),
      save: t("version.save", "保存"),
      cancel: t("version.cancel", "取消"),
      loadMore: t("version.loadMore", "加载更多"),
      loading: t("version.loading", "加载中..."),
      restore: t("version.restore", "还原到此版本"),
      confirmRestore: t("version.confirmRestore", "确认还原到此版本?"),
      nameVersion: t("version.nameVersion", "命名此版本"),
      unname: t("version.unname", "取消命名"),
      pin: t("version.pin", "置顶"),
      unpin: t("version.unpin", "取消置顶"),
      pinnedVersions: t("version.pinnedVersions", "置顶"),
      preview: t("version.preview", "版本预览"),
      noVersions: t("version.noVersions", "暂无版本记录"),
      /** The panel puts the number in the place of "{count}". */
      versionCount: t("version.versionCount", {
        count: "{count}" as never,
        defaultValue: "共 {{count}} 个版本",
      }),
      expiresAt: t("version.expiresAt", "过期于"),
      current: t("version.current", "当前"),
      editorUser: t("version.editorUser", "用户"),
      editorSystem: t("version.editorSystem", "系统"),
      editorAI: t("version.editorAI", "AI"),
      editorUserManual: t("version.editorUserManual", "由你手动编辑"),
      hasSubTasks: t("version.hasSubTasks", "含子任务"),
      /** With "{count}", too. */
      hasSubTasksWithCount: t("version.hasSubTasksWithCount", "含 {count} 个子任务"),
      saveVersionFailed: t("version.saveVersionFailed", "保存版本失败"),
      restoreFailed: t("version.restoreFailed", "版本还原失败"),
      renameFailed: t("version.renameFailed", "重命名失败"),
      pinFailed: t("version.pinFailed", "置顶操作失败"),
      unnameFailed: t("version.unnameFailed", "取消命名失败"),
      justNow: t("version.justNow", "刚刚"),
      lessThanMinuteFromNow: t("version.lessThanMinuteFromNow", "1 分钟内"),
      // These six take n, not count, so i18next chooses no plural form: one text has to do for 1
      // and for 59. formatVersionRelativeTime calls this one with 1 to 59.
      minutesAgo: (n: number) => t("version.minutesAgo", "{{n}} 分钟前", { n }),
      hoursAgo: (n: number) => t("version.hoursAgo", "{{n}} 小时前", { n }),
      daysAgo: (n: number) => t("version.daysAgo", "{{n}} 天前", { n }),
      // Called with 2 to 59, as up to one minute ahead reads lessThanMinuteFromNow.
      minutesFromNow: (n: number) => t("version.minutesFromNow", "{{n}} 分钟后", { n }),
      hoursFromNow: (n: number) => t("version.hoursFromNow", "{{n}} 小时后", { n }),
      // Called with 1 to 7, where daysAgo ends at 6: seven full days back already show as a date.
      daysFromNow: (n: number) => t("version.daysFromNow", "{{n}} 天后", { n }),
      today: t("version.today", "今天"),
      yesterday: t("version.yesterday", "昨天"),
      earlierThisWeek: t("version.earlierThisWeek", "本周更早"),
      viewConversation: t("version.viewConversation", "查看对话"),
      viewConversationSegment: t("version.viewConversationSegment", "查看对话片段"),
      openFullConversation: t("version.openFullConversation", "查看完整对话 →"),
      conversationSegmentTitle: t("version.conversationSegmentTitle", "对话片段"),
      conversationSegmentError: t("version.conversationSegmentError", "无法加载对话片段"),
      conversationSegmentEmpty: t("version.conversationSegmentEmpty", "暂无对话消息"),
      roleUser: t("version.roleUser", "你"),
      roleAssistant: t("version.roleAssistant", "AI 助手"),
      conversationSessionArchived: t("version.conversationSessionArchived", "原始对话已归档"),
      subTaskLabel: t("version.subTaskLabel", "子任务"),
      subTaskExpand: t("version.subTaskExpand", "展开子任务对话 ↓"),
      subTaskCollapse: t("version.subTaskCollapse", "收起子任务对话 ↑"),
      subTaskViewMore: t("version.subTaskViewMore", "查看更多子任务 →"),
      subTaskLoading: t("version.subTaskLoading", "加载子任务对话中…"),
      subTaskEmpty: t("version.subTaskEmpty", "子任务暂无对话内容"),
    }),
    [t],
  );
}
