/*
 * Pins down the Chinese sentences made from activity records, above all the fallbacks for empty
 * names, missing metadata and unknown values. The translator is fixed to zh-CN, so the expected
 * texts don't hang on the language in use.
 */
import { expect, test } from "vitest";
import i18n from "#src/services/i18n.ts";
import { formatProjectActivity } from "./formatProjectActivity.ts";

test("whoever leaves or joins by themselves isn't said to be put out or invited", () => {
  // Actor and target share an id, which is what selects the wording for acting on oneself.
  const own = { actor_id: "ann", actor_name: "Ann", target_id: "ann", target_name: "Ann", metadata: {} };
  const told = ["member_left", "member_joined"].map((event_type) =>
    formatProjectActivity(i18n.getFixedT("zh-CN") as never, { ...own, event_type } as never),
  );
  expect(told).toEqual(["Ann 退出了 Project", "Ann 加入了 Project"]);
});

// " Ben " shows that metadata is trimmed, and "odd" that an unknown priority is left out rather
// than printed.
test.each([
  [
    "task_created",
    "Terms",
    { responsible_user_name: " Ben ", priority: "high" },
    "Ann 创建了任务「Terms」 · 指派给 Ben · 优先级 高",
  ],
  ["task_created", "", { priority: "odd" }, "Ann 创建了任务「未命名任务」"],
  ["member_role_changed", "Ben", {}, "Ann 将 Ben 的角色调整为 新角色"],
  ["member_role_changed", "", { new_role: "guest" }, "Ann 将 成员 的角色调整为 guest"],
  ["settings_updated", "Launch", { new_name: "" }, "Ann 更新了 Project 设置"],
  ["settings_updated", "Launch", { new_name: "Start" }, "Ann 将 Project 改名为「Start」"],
  ["something_new", "Launch", {}, "Ann 有一条新动态"],
])("%s of %j with %j", (event_type, target_name, metadata, sentence) => {
  const activity = { event_type, target_name, metadata, actor_name: "Ann" };
  expect(formatProjectActivity(i18n.getFixedT("zh-CN") as never, activity as never)).toBe(sentence);
});
