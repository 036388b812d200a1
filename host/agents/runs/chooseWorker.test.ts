/*
 * Checks which model `chooseModel` picks for a subagent from a wish, the person's policy, the
 * organisation's policy and the parent's model, and how it refuses one that isn't ready. The
 * settings are plain objects, so nothing has to be started or stored.
 */
import { expect, test } from "vitest";
import { chooseModel } from "./chooseWorker.ts";

const models = ["large", "small", "shared"].map((id) => ({
  id,
  name: `maker/${id}`,
  display_name: `The ${id} one`,
  is_ready: true,
}));
const fixed = (model_id: string) => ({ mode: "fixed", model_id }) as const;
const inherit = { mode: "inherit" } as const;

// The columns are the case, the wish, the person's policy, the organisation's, and the expected
// id. The parent's model is "large" throughout.
test.each([
  ["as its parent's", undefined, inherit, inherit, "large"],
  ["as the organisation has set", undefined, inherit, fixed("shared"), "shared"],
  ["as the person has set, before that", undefined, fixed("small"), fixed("shared"), "small"],
  [
    "its parent's, where the person wants that",
    undefined,
    { mode: "inherit_main" } as const,
    fixed("shared"),
    "large",
  ],
  ["as it was asked for, by any of its names", "the SMALL one", inherit, fixed("shared"), "small"],
])("a subagent's model is %s", (_what, wish, user_subagent_policy, subagent_policy, id) => {
  const settings = { models, default_model_id: null, user_default_model_id: null };
  expect(chooseModel(wish, { ...settings, user_subagent_policy, subagent_policy }, "large")).toEqual({
    id,
    name: `The ${id} one`,
  });
});

test("a model that the person can't use is refused, with those that they can", () => {
  // The refused model is moved to the end, so the message lists "small" before "shared".
  const settings = { models: [...models.slice(1), { ...models[0]!, is_ready: false }] };
  const choose = () =>
    chooseModel("large", { ...settings, default_model_id: null, user_default_model_id: null }, "small");
  expect(choose).toThrow("take one of: The small one, The shared one.");
});
