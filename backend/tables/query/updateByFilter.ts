/*
 * Writes the same values into all records that match a filter, in two calls. Without a fitting
 * token the answer only gives the number of matches, some samples and a new token. When the same
 * request comes back with that token, the matches are looked up again, and unless there are more
 * than the token tells, the values are resolved and written slice by slice within one
 * `writeWhole`. The rules are checked before anything is looked up, so a rule that can't be read
 * ends the call at once.
 */
import { createHmac, randomBytes } from "node:crypto";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import type { UpdateByFilterAnswer, UpdateByFilterRequest } from "#protocol/api/table.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { FilterRule } from "#protocol/tables/model.ts";
import { FILTER_OPERATORS, normalizeFilterOperator } from "#protocol/tables/operators.ts";
import type { Backend } from "../../core/backend.ts";
import { inSlices } from "../../core/slices.ts";
import { tableFailure } from "../failures.ts";
import type { StoredField } from "../fields.ts";
import { findNamed } from "../records/findNamed.ts";
import { namedCells } from "../records/names.ts";
import { refusalText } from "../records/refusals.ts";
import { writeWhole } from "../records/wholeWork.ts";
import { writeRecords } from "../records/writeRecords.ts";
import { type Admitted, fieldsFor } from "../rights.ts";
import type { Matching, MatchingQuestion } from "./matching.ts";

/** How many records are changed at a time: few enough to hold nobody up. */
const AT_ONCE = 200;

/** Tokens hold until the backend ends: whoever has an old one sees once more what would change. */
const KEY = randomBytes(32);

/**
 * Gives all records that match the same values. First it only says which these are, with a token; with that it does it,
 * unless more match by then than were told.
 */
export async function updateByFilter(
  backend: Backend,
  admitted: Admitted,
  { filters, filter_logic = "and", data, confirm_token, is_trial }: UpdateByFilterRequest,
  language: string,
): Promise<UpdateByFilterAnswer> {
  const { table, role, who } = admitted;
  const fields = fieldsFor(backend, admitted);
  const rules = filters.map((rule) => readRule(fields, rule));
  const question: MatchingQuestion = { tableId: table.id, role, filters: rules, filter_logic };
  const found = await backend.reader("tables").ask("matching", question);
  const { ids, samples } = (JSON.parse(new TextDecoder().decode(found)) as ApiEnvelope<Matching>).data!;

  const tokenFor = (count: number) => {
    // The signature covers the table, the person, the rules, the values and the count. If any of
    // them differs in the second call, the token no longer fits and the caller gets a new one
    // instead of a change.
    const about = JSON.stringify([table.id, who.userId, rules, filter_logic, data, count]);
    return `${count}.${createHmac("sha256", KEY).update(about).digest("base64url")}`;
  };
  // `parseInt` stops at the dot, so a token starting with "12." tells 12. The count is signed as
  // well, so another number put in front doesn't fit. Without a token this is NaN and `isTold` is
  // false.
  const told = Number.parseInt(confirm_token ?? "", 10);
  const isTold = confirm_token !== undefined && confirm_token === tokenFor(told);
  const drift = isTold && told !== ids.length && { drift_warning: true };
  const answer = { matched_total: ids.length, sample_records: samples, ...drift };
  // With 10 told and 8 found, the 8 are changed and the answer carries the warning. With 12 found
  // nothing is written: the warning comes with a token for 12.
  if (!isTold || ids.length > told) return { ...answer, confirm_token: tokenFor(ids.length) };
  // `is_trial` isn't part of the token, so the same token still serves for the real call.
  if (is_trial) return answer;

  const [values] = findNamed(backend, admitted, fields, namedCells(fields, [{ fields: data }], "name"));
  const errors: { record_id: string; reason: string }[] = [];
  let updated_count = 0;
  await writeWhole(backend, admitted, (groupId, signal) => inSlices(slices(groupId, signal)));
  return { ...answer, updated_count, ...(errors.length > 0 && { errors }) };

  // Of 450 records it writes 200, 200 and 50, and looks at the signal before each slice. `ids` is
  // settled beforehand, so records that stop matching because of the writing are still all
  // reached.
  function* slices(groupId: string, signal: AbortSignal) {
    for (let at = 0; at < ids.length; at += AT_ONCE) {
      signal.throwIfAborted();
      const update = ids.slice(at, at + AT_ONCE).map((id) => ({ id, ...values! }));
      const { updated, refused } = writeRecords(
        backend,
        table,
        { update },
        { who, fields, groupId, via: "request" },
      );
      updated_count += updated.length;
      // A refused record doesn't stop the others: it is reported with its reason and isn't counted
      // as updated.
      for (const refusal of refused)
        errors.push({
          record_id: refusal.record_id ?? "",
          reason: refusalText(refusal, fields, language),
        });
      yield;
    }
  }
}

/** A rule that nobody understands would let every record pass. */
function readRule(fields: readonly StoredField[], rule: FilterRule): FilterRule {
  // A field may be given by id or by name. The rule that is returned always has the id, so both
  // ways lead to the same token.
  const field = fields.find(({ id, name }) => id === rule.field_id || name === rule.field_id);
  if (!field) throw tableFailure("QUERY_REFUSED", { values: { reason: `no field "${rule.field_id}"` } });
  const known: readonly string[] = FILTER_OPERATORS[classOfField(field.field_type)];
  const operator = normalizeFilterOperator(rule.operator);
  // Both sides are normalized, so that another spelling of a known operator passes too.
  if (!known.some((each) => normalizeFilterOperator(each) === operator)) {
    const reason = `"${field.name}" has no "${rule.operator}", only ${known.join(", ")}`;
    throw tableFailure("QUERY_REFUSED", { values: { reason } });
  }
  return { id: rule.id, field_id: field.id, operator, value: rule.value };
}
