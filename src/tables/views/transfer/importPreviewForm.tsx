/*
 * Draws the preview step of an import as a form that keeps no state of its own: what is shown
 * comes in as props, and changes leave through two callbacks. onChoose alters the choices for the
 * file as it was read, while onRead asks for another reading of it. Each column gets a select
 * whose single string stands for one of three targets: skipped, an existing field, or a new field
 * of some type. The mapping that results also decides which fields are offered as the key for
 * updating records.
 */
import type { RefObject } from "react";
import { useTranslation } from "react-i18next";
import type { ImportColumn, ImportOptions } from "#protocol/api/table.ts";
import { ENCODINGS } from "#protocol/guessEncoding.ts";
import { canBeImported, canBeKey } from "#protocol/tables/fieldTypes.ts";
import { useTable } from "#src/tables/data/scope.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Field } from "#src/ui/field.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Select } from "#src/ui/select.tsx";
import { ImportIssues } from "./importResultView.tsx";
import type { ImportChoices, ImportStep } from "./useImport.ts";

/**
 * The props are the data of the import's "preview" step without its tag, so a change to that step
 * in ImportStep shows up here as a type error.
 */
interface ImportPreviewFormProps extends Omit<Extract<ImportStep, { name: "preview" }>, "name"> {
  /**
   * Takes only the parts that change; the owner has to merge them into the other choices.
   */
  onChoose: (choices: Partial<ImportChoices>) => void;
  /** Reads the file anew: another sheet of a workbook, or the same text in other letters. */
  onRead: (reading: Pick<ImportOptions, "sheet_name" | "encoding">) => void;
  /**
   * Sits on the box around the key field, so that the owner can reach it. It is null while
   * updateExisting is off, because the box isn't rendered then.
   */
  keyFieldRef: RefObject<HTMLDivElement | null>;
  /**
   * Shows the error at the key field, and so has no visible effect while updateExisting is off.
   */
  isKeyMissing: boolean;
}

/** Where each column goes, and what happens with rows that are there or don't fit. */
export function ImportPreviewForm(props: ImportPreviewFormProps) {
  const { file, preview, choices, isReading, onChoose, onRead, keyFieldRef, isKeyMissing } = props;
  const { t, i18n } = useTranslation("import");
  const fields = useTable((state) => state.fields);
  const { mapping, skipErrors, updateExisting, primaryKeyField } = choices;
  // Columns are told apart by index, not by name, as a file may repeat a heading. The mapping is
  // copied with one entry replaced, and the old array stays as it was.
  const change = (column: ImportColumn) =>
    onChoose({ mapping: mapping.map((one) => (one.index === column.index ? column : one)) });
  /** The fields that can tell which record is meant: only what comes along can. */
  const keys = fields.filter(
    (field) =>
      canBeKey(field) && mapping.some(({ field_id, is_skipped }) => field_id === field.id && !is_skipped),
  );
  // The sheet select needs at least two sheets to choose from, and the encoding select a preview
  // whose encoding is in ENCODINGS. Both are disabled during a reading, so a second one can't be
  // started from here meanwhile. A key that is no longer among the keys, say because its column
  // was skipped, is not passed to its select, which shows the placeholder instead.
  return (
    <>
      <p className="truncate text-muted" title={file.name}>
        {file.name}
      </p>
      {preview.sheet_names.length > 1 && (
        <Field label={t("previewMapping.sheet", "工作表")}>
          <Select
            value={preview.sheet_name ?? undefined}
            disabled={isReading}
            onValueChange={(name) => onRead({ sheet_name: name })}
            options={preview.sheet_names.map((name) => ({ value: name, label: name }))}
          />
        </Field>
      )}
      {ENCODINGS.some((one) => one === preview.encoding) && (
        <Field label={t("previewMapping.encoding", "文字编码")}>
          <Select
            value={preview.encoding ?? undefined}
            disabled={isReading}
            onValueChange={(encoding) => onRead({ encoding })}
            options={ENCODINGS.map((one) => ({ value: one, label: nameOfEncoding(one, i18n.language) }))}
          />
        </Field>
      )}
      <section className="flex flex-col gap-1">
        <h3 className="text-sm font-semibold">{t("previewMapping.title", "每列导入到哪个字段")}</h3>
        <ul className="flex flex-col">
          {mapping.map((column) => (
            <ColumnRow key={column.index} column={column} onChange={change} />
          ))}
        </ul>
      </section>
      <section className="flex flex-col gap-2">
        <h3 className="text-sm font-semibold">{t("previewMapping.options.title", "选项")}</h3>
        <Checkbox
          checked={skipErrors}
          onCheckedChange={(value) => onChoose({ skipErrors: value })}
          description={t("previewMapping.options.skipErrorsHint", "否则只要有一行不符，就不会导入任何内容")}
        >
          {t("previewMapping.options.skipErrors", "跳过不符合字段要求的行")}
        </Checkbox>
        <Checkbox
          checked={updateExisting}
          onCheckedChange={(value) => onChoose({ updateExisting: value })}
          description={t("previewMapping.options.updateExistingHint", "文件中的空白单元格不会改动已有内容")}
        >
          {t("previewMapping.options.updateExisting", "更新已有的记录")}
        </Checkbox>
        {updateExisting && (
          <div ref={keyFieldRef} className="pl-6">
            <Field
              label={t("previewMapping.options.primaryKey.label", "用哪个字段识别记录")}
              error={
                isKeyMissing && t("previewMapping.options.primaryKey.required", "请选择用于识别记录的字段")
              }
            >
              <Select
                value={keys.some(({ id }) => id === primaryKeyField) ? primaryKeyField : undefined}
                placeholder={t("previewMapping.options.primaryKey.placeholder", "选择字段")}
                onValueChange={(id) => onChoose({ primaryKeyField: id })}
                options={keys.map(({ id, name }) => ({ value: id, label: name }))}
              />
            </Field>
          </div>
        )}
      </section>
      {preview.validation_issues.length > 0 && (
        <section className="flex flex-col gap-2">
          <StatusNotice
            tone="warning"
            description={t("previewMapping.issues", "文件中有需要留意的内容：{{count}}", {
              count: preview.validation_issues.length,
            })}
          />
          <ImportIssues issues={preview.validation_issues} />
        </section>
      )}
    </>
  );
}

/** The people whose letters an encoding holds, as the system calls them. */
const LETTERS = {
  gb18030: ["script", "Hans"],
  big5: ["script", "Hant"],
  shift_jis: ["script", "Jpan"],
  "euc-kr": ["script", "Kore"],
  "windows-1252": ["region", "155"],
  "windows-1250": ["region", "151"],
  "windows-1251": ["script", "Cyrl"],
} as const satisfies Record<(typeof ENCODINGS)[number], unknown>;

/**
 * Lets Intl name the script or region in the reader's language, so these names need no
 * translations: "windows-1251" in English becomes "Cyrillic (windows-1251)". LETTERS must have an
 * entry for each encoding in ENCODINGS, or the code doesn't compile.
 */
function nameOfEncoding(encoding: keyof typeof LETTERS, language: string): string {
  const [type, code] = LETTERS[encoding];
  return `${new Intl.DisplayNames(language, { type }).of(code)} (${encoding})`;
}

/** Types that a column of text can become. */
const NEW_TYPES = [
  "text",
  "long_text",
  "number",
  "select",
  "multi_select",
  "date",
  "checkbox",
  "currency",
  "percent",
  "url",
  "email",
  "phone",
] as const;

/**
 * Shares one space of strings with the field ids in the select, so no field may have this as its
 * id.
 */
const SKIPPED = "skipped";
/**
 * Prefix of the values for new fields, such as "new:date". Field ids must not begin with it, or
 * choose would take them for a type.
 */
const NEW = "new:";

/**
 * Holds no choice itself: it reads the select's value from the column and hands back a changed
 * copy, which the form puts into the mapping.
 */
function ColumnRow({ column, onChange }: { column: ImportColumn; onChange: (column: ImportColumn) => void }) {
  const { t } = useTranslation("import");
  const fields = useTable((state) => state.fields);
  const { name, field_id: fieldId, field_type: type, is_skipped: isSkipped, samples } = column;
  // Turns the select's string back into a column. Skipping sets the flag alone and leaves field_id
  // as it was, which is why the form checks is_skipped, too, when it gathers the keys. The prefix
  // has to be tested before the last branch, which takes anything left for a field id.
  const choose = (target: string) => {
    if (target === SKIPPED) onChange({ ...column, is_skipped: true });
    else if (target.startsWith(NEW)) {
      // Searching the list gives the type back as a typed value instead of a bare string. The one
      // option outside the list is the column's present type, so a miss falls back to just that:
      // "new:date" yields "date".
      const field_type = NEW_TYPES.find((one) => one === target.slice(NEW.length)) ?? type;
      // A null field_id is what marks a new field; the value of the select is then built from the
      // type.
      onChange({ ...column, is_skipped: false, field_id: null, field_type });
    } else onChange({ ...column, is_skipped: false, field_id: target });
  };
  // A column's type may lie outside the 12 of the list. It is then put in front as a 13th option,
  // as the select's value would otherwise match none. Once another type is chosen, the extra
  // option is gone, because it depends on the column's present type.
  const offered = NEW_TYPES.some((one) => one === type) ? NEW_TYPES : ([type, ...NEW_TYPES] as const);
  return (
    <li className="flex min-h-11 items-center gap-3 border-b border-line py-1">
      <span className="min-w-0 flex-1">
        <span className="block truncate" title={name}>
          {name}
        </span>
        <span className="block truncate text-sm text-muted">{samples.join(" · ") || "—"}</span>
      </span>
      <Select
        className="w-40 shrink-0"
        aria-label={t("previewMapping.target", "「{{name}}」导入到", { name })}
        value={isSkipped ? SKIPPED : (fieldId ?? `${NEW}${type}`)}
        onValueChange={choose}
        options={[
          { value: SKIPPED, label: t("previewMapping.skip", "不导入") },
          {
            heading: t("previewMapping.existing", "已有字段"),
            options: fields.filter(canBeImported).map((field) => ({
              value: field.id,
              label: field.name,
              icon: <FieldTypeIcon type={field.field_type} />,
            })),
          },
          {
            heading: t("previewMapping.newField", "新建字段"),
            options: offered.map((one) => ({
              value: `${NEW}${one}`,
              label: t("previewMapping.newFieldOf", "新建：{{type}}", { type: t(`field:types.${one}`) }),
              icon: <FieldTypeIcon type={one} />,
            })),
          },
        ]}
      />
    </li>
  );
}
