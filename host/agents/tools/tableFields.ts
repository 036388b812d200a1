import { z } from "zod";
import type { CreateFieldRequest } from "#protocol/api/table.ts";
import { ownTimeZone } from "#protocol/tables/dates.ts";
import { FIELD_TYPES } from "#protocol/tables/fieldTypes.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { zoneOfPerson } from "../../core/localTime.ts";

/** A record's values by the names of its fields, as agents write them. */
export const cells = z.record(z.string(), z.unknown());

/** A field that an agent wants to have. */
export const field = z.object({
  name: z.string().min(1).max(100),
  type: z.enum(FIELD_TYPES),
  choices: z.array(z.string().min(1)).optional().describe("Of a select"),
  link_to: z.string().optional().describe("Of a link: the other table's id"),
  with_time: z.boolean().optional().describe("Of a date: with a time of day"),
  currency: z.string().max(10).optional().describe("Of a currency: its sign"),
  multiple: z.boolean().optional().describe("Of a user: several people"),
});

/** Fields that show all of what the first records hold, also where the agent hasn't said so. */
export function suitedTo(
  records: readonly z.infer<typeof cells>[] = [],
  fields: readonly z.infer<typeof field>[],
) {
  return fields.map((one) => {
    const values = records.map((record) => record[one.name]);
    const hasTimes = one.type === "date" && values.some((value) => /\d:\d\d/.test(String(value)));
    const hasLists = one.type === "user" && values.some((value) => Array.isArray(value) && value.length > 1);
    return { ...(hasTimes && { with_time: true }), ...(hasLists && { multiple: true }), ...one };
  });
}

/** What the tables are asked for. Times stand in the new fields as the person's clocks show them. */
export function requestsFor(
  fields: readonly z.infer<typeof field>[],
  place: Readonly<Record<string, unknown>>,
) {
  const timeZone = zoneOfPerson(place) ?? ownTimeZone();
  return fields.map((one) => requestFor(one, timeZone));
}

function requestFor(
  { name, type, choices, link_to, with_time, currency, multiple }: z.infer<typeof field>,
  timeZone: string,
): Omit<CreateFieldRequest, "table_id"> {
  const options = {
    ...(type === "date" && with_time && { formatting: { time: "HH:mm", timeZone } }),
    ...(type === "currency" && currency && { currency }),
    ...(type === "user" && multiple && { multiple }),
    ...(choices && { choices: choices.map((value) => ({ value, label: value })) }),
    ...(link_to && { foreignTableId: link_to }),
  };
  return { name, field_type: type, ...(Object.keys(options).length > 0 && { options }) };
}

/** A table's field as agents read of it, with all they need to make another one like it. */
export function describeField(
  { name, field_type: type, options }: TableField,
  nameOf: (tableId?: string) => string | undefined,
) {
  const choices = options.choices?.map(({ value }) => value);
  const linked = nameOf(options.foreignTableId);
  const currency = type === "currency" && options.currency;
  return {
    name,
    type,
    ...(choices && { choices }),
    ...(linked && { link_to: linked }),
    ...(currency && { currency }),
  };
}
