/*
 * Keeps the chosen models in `llm_choices`, with one row for the organization, where `user_id` is
 * null, and one for each person who chose something. `choicesFor` reads both rows and leaves out
 * models that can't be used, while the two writers each update their own columns of a row and
 * leave the others alone.
 */
import type { ModelSettings, SubagentPolicy } from "#protocol/api/llm.ts";
import type { Backend } from "../core/backend.ts";

/** Which models an organisation and its members have chosen, for themselves and for subagents. */
type Choices = Omit<ModelSettings, "models">;

interface ChoiceRow {
  model_id: string | null;
  subagent_mode: "inherit" | "inherit_main" | "fixed";
  subagent_model_id: string | null;
}

/** A model that somebody can't use any more isn't chosen any more either. */
export function choicesFor(
  { db }: Pick<Backend, "db">,
  userId: string,
  organizationId: string,
  usable: ReadonlySet<string>,
): Choices {
  // `coalesce` lets one query find either row, as comparing null with `=` would match nothing.
  // Without a row, the defaults mean that nothing was chosen.
  const read = (person: string): ChoiceRow =>
    db.get<ChoiceRow>`SELECT model_id, subagent_mode, subagent_model_id FROM llm_choices
      WHERE organization_id = ${organizationId} AND coalesce(user_id, '') = ${person}` ?? {
      model_id: null,
      subagent_mode: "inherit",
      subagent_model_id: null,
    };
  const [shared, own] = [read(""), read(userId)];
  // Only the result loses an unusable model; the row stays, so the choice counts again once the
  // model is usable.
  const known = (id: string | null) => (id && usable.has(id) ? id : null);
  return {
    default_model_id: known(shared.model_id),
    user_default_model_id: known(own.model_id),
    subagent_policy: policyOf(shared, known, "inherit"),
    user_subagent_policy: policyOf(
      own,
      known,
      own.subagent_mode === "inherit_main" ? "inherit_main" : "inherit",
    ),
  };
}

/** Chooses a model for a person, or for the organisation where none is given. */
export function chooseModel(
  { db }: Pick<Backend, "db">,
  organizationId: string,
  userId: string | null,
  modelId: string | null,
): void {
  // The conflict target uses `coalesce` because SQLite treats nulls in a unique index as distinct,
  // and would otherwise add another shared row each time.
  db.run`INSERT INTO llm_choices (organization_id, user_id, model_id)
    VALUES (${organizationId}, ${userId}, ${modelId})
    ON CONFLICT (organization_id, coalesce(user_id, '')) DO UPDATE SET model_id = excluded.model_id`;
}

export function chooseForSubagents(
  { db }: Pick<Backend, "db">,
  organizationId: string,
  userId: string | null,
  { mode, model_id = null }: SubagentPolicy<"inherit" | "inherit_main">,
): void {
  // A mode sent without a model writes null, which clears the model of an earlier "fixed".
  db.run`INSERT INTO llm_choices (organization_id, user_id, subagent_mode, subagent_model_id)
    VALUES (${organizationId}, ${userId}, ${mode}, ${model_id})
    ON CONFLICT (organization_id, coalesce(user_id, '')) DO UPDATE
      SET subagent_mode = excluded.subagent_mode, subagent_model_id = excluded.subagent_model_id`;
}

/**
 * A fixed policy holds only while its model is usable. If it isn't, a person's "fixed" becomes
 * "inherit", because the caller passes "inherit_main" only for a row in that mode.
 */
function policyOf<Following extends string>(
  row: ChoiceRow,
  known: (id: string | null) => string | null,
  following: Following,
): SubagentPolicy<Following> {
  const model_id = known(row.subagent_model_id);
  return row.subagent_mode === "fixed" && model_id ? { mode: "fixed", model_id } : { mode: following };
}
