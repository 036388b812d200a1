import { z } from "zod";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { FieldChoice } from "#protocol/tables/model.ts";
import { oneLine } from "../../core/titles.ts";

/** The whole of what people set for one field, as text. */
const MAX_SETTINGS = 200_000;

export const fieldName = z.string().transform(oneLine).pipe(z.string().min(1).max(100));

const text = z.union([z.string(), z.number()]).transform((value) => oneLine(String(value)));
const choice = z
  .object({
    value: text.optional(),
    label: text.optional(),
    color: z.string().max(50).nullish(),
    was: z.string().optional(),
  })
  .transform(({ value, label, color, was }): FieldChoice => {
    const name = value || label || "";
    return {
      value: name.slice(0, TABLE_LIMITS.text),
      label: label || name,
      ...(color && { color }),
      ...(was !== undefined && was !== name && { was }),
    };
  });

const options = z
  .looseObject({
    choices: z
      .array(choice)
      // an editor also sends the line in which nothing has been typed yet
      .transform((choices) => onlyFirst(choices.filter(({ value }) => value)))
      .pipe(z.array(z.custom<FieldChoice>()).max(TABLE_LIMITS.choices))
      .optional(),
  })
  .refine((value) => JSON.stringify(value).length <= MAX_SETTINGS);

const rules = z.looseObject({
  min_length: z.coerce.number().optional(),
  max_length: z.coerce.number().optional(),
  max_items: z.coerce.number().optional(),
  pattern: z.string().max(1000).optional(),
  message: z.string().max(500).optional(),
});

const fieldDefault = z.discriminatedUnion("mode", [
  z.object({ mode: z.literal("literal"), value: z.unknown() }),
  z.object({ mode: z.enum(["created_time", "last_modified_time", "creator"]) }),
]);

/** Changes of a field's settings: what is missing stays as it is; null takes it away. */
export const fieldSettings = z.object({
  description: z.string().max(500).optional(),
  default_value: fieldDefault.nullable().optional(),
  options: options.optional(),
  width: z.number().min(20).max(5000).nullable().optional(),
  validation_rules: rules.nullable().optional(),
  visibility_roles: z
    .array(z.enum(["viewer", "editor", "manager"]))
    .nullable()
    .transform((roles) => roles ?? [])
    .optional(),
});
export type FieldSettingsInput = z.infer<typeof fieldSettings>;

/** Choices of which each value stands once: two with one would be the same to every cell. */
function onlyFirst(choices: FieldChoice[]): FieldChoice[] {
  const seen = new Set<string>();
  return choices.filter(({ value }) => !seen.has(value) && seen.add(value));
}
