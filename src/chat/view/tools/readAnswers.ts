import { isRecord, strings, text } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";
import { labelled, listed } from "#src/services/phrases.ts";
import { type FieldValues, groupOf, shownFields } from "../questions/formAnswers.ts";
import { type FormField, readAddons, readFields } from "../questions/formFields.ts";

type Values = Readonly<Record<string, unknown>>;

/** What an agent asked, and what the person said: nothing where they passed it over. */
export function readAnswers(input: Values, data: Values): [question: string, answer: string][] {
  const { t } = i18n;
  const title = text(input["title"]) ?? "";
  const agreed = data["approved"] ?? data["switched"];
  if (typeof agreed === "boolean")
    return [
      [
        title || (text(input["reason"]) ?? ""),
        agreed
          ? t("chat:askUser.intent.approval.submit", "批准")
          : t("chat:askUser.intent.approval.decline", "拒绝"),
      ],
    ];
  if (Array.isArray(data["questions"]))
    return data["questions"]
      .filter(isRecord)
      .map(({ prompt, answers }) => [String(prompt), listed(strings(answers))]);
  if (isRecord(data["field_values"])) return answersOfForm(input, data["field_values"] as FieldValues);
  const asked = Array.isArray(input["questions"]) ? input["questions"].filter(isRecord) : [];
  if (asked.length > 0) return asked.map(({ prompt }) => [String(prompt), ""]);
  return [[title, text(data["text"]) ?? ""]];
}

function answersOfForm({ fields, addons }: Values, values: FieldValues): [string, string][] {
  const own = readFields(Array.isArray(fields) ? fields : []);
  const more = readAddons(Array.isArray(addons) ? addons : []).flatMap((addon) => addon.fields);
  // of what could be added, only what was
  const asked = [...own, ...more.filter(({ key }) => key in values)];
  return shownFields(asked, values).map((field) => [field.label, wordsOf(field, values[field.key])]);
}

/** An answer as the form showed it: options by their names, and no secrets. */
function wordsOf({ type, options, look, fields }: FormField, value: FieldValues[string]): string {
  if (value === undefined || value === "") return "";
  if (look.isSecret) return "••••••";
  if (type === "group")
    return fields
      .map((field) => ({ field, words: wordsOf(field, groupOf(value)[field.key]) }))
      .flatMap(({ field, words }) => (words ? labelled(field.label, words) : []))
      .join("\n");
  if (typeof value === "boolean") return value ? i18n.t("view:form.yes", "是") : i18n.t("view:form.no", "否");
  const words = listed(
    [value].flat().map((each) => options.find(({ id }) => id === each)?.label ?? String(each)),
  );
  return look.unit ? `${words} ${look.unit}` : words;
}
