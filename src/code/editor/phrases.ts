import { EditorState, type Extension } from "@codemirror/state";
import i18n from "#src/services/i18n.ts";

/** What the editor says by itself, most of it to screen readers. "$" is a number there. */
export const phrases = (): Extension =>
  EditorState.phrases.of({
    "folded code": i18n.t("kivcode:editor.foldedCode", "已折叠的代码"),
    unfold: i18n.t("kivcode:editor.unfold", "展开"),
    "current match": i18n.t("kivcode:editor.currentMatch", "当前匹配"),
    "on line": i18n.t("kivcode:editor.onLine", "行"),
    "replaced match on line $": i18n.t("kivcode:editor.replacedOne", "已替换第 {{line}} 行的匹配", {
      line: "$",
    }),
    "replaced $ matches": i18n.t("kivcode:editor.replacedAll", "已替换：{{number}}", { number: "$" }),
    "Selection deleted": i18n.t("kivcode:editor.deleted", "已删除所选内容"),
    "$ unchanged lines": i18n.t("context:codeWorkspace.unchangedLinesGap", { count: "$" as never }),
  });
