import type {
  AttachmentReference,
  CellValue,
  LinkedRecord,
  TableField,
  TableRecord,
} from "#protocol/tables/model.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import { formatNumberFieldValue } from "#protocol/tables/shownText.ts";
import { formatDateFieldValue, maxRating } from "#src/tables/data/cellDisplay.ts";
import { listOf } from "#src/tables/data/listValues.ts";
import { choiceChipColors } from "#src/ui/colors.ts";
import type { CellChoice, GridCell } from "../engine/types.ts";

/** What cells need besides their values. */
export interface CellScene {
  language: string;
  /** The people by user id; those who have left the organisation keep their names. */
  people: Readonly<Record<string, { name: string; avatarUrl?: string | undefined }>>;
  /** The word in place of a name that nobody knows. */
  unknownPerson: string;
  untitledRecord: string;
  /** Whether the person only reads, and gets no signs that would change something. */
  isReadOnly?: boolean;
}

type Field = Pick<TableField, "id" | "field_type" | "options">;

/**
 * Cells as the grid paints them. Each is made once for its record, which is another object as soon as one of its values
 * changes.
 */
export function createCellContents(scene: CellScene) {
  const known = new WeakMap<TableRecord, Map<Field, GridCell>>();
  return function contentOf(record: TableRecord, field: Field): GridCell {
    let cells = known.get(record);
    if (!cells) known.set(record, (cells = new Map()));
    let cell = cells.get(field);
    if (!cell) {
      cell = { ...cellContent(field, record.fields[field.id], scene), id: `${record.id}-${field.id}` };
      if (scene.isReadOnly || isSystemField(field.field_type)) cell = { ...cell, readonly: true };
      cells.set(field, cell);
    }
    return cell;
  };
}

/** A value as a cell of this field shows it; what can't be read shows as text. */
export function cellContent(field: Field, value: CellValue | undefined, scene: CellScene): GridCell {
  const { field_type: type } = field;
  switch (type) {
    case "number":
    case "currency":
    case "percent": {
      const number = typeof value === "number" ? value : null;
      if (value !== undefined && number === null) return text(String(value));
      return {
        type: "Number",
        data: number,
        displayData:
          number === null ? "" : formatNumberFieldValue(number, type, scene.language, field.options),
        contentAlign: "right",
      };
    }
    case "rating": {
      const stars = typeof value === "number" ? value : 0;
      return { type: "Rating", data: stars, icon: "star", color: "#FFB400", max: maxRating(field) };
    }
    case "checkbox":
      return { type: "Boolean", data: value === true, contentAlign: "center" };
    case "select":
    case "single_select":
    case "multi_select": {
      const { choiceMap, labelOf } = choicesOf(field);
      const data = listOf(value).map(String);
      return {
        type: "Select",
        data,
        displayData: data.map(labelOf),
        choiceMap,
        isMultiple: type === "multi_select",
      };
    }
    case "date":
    case "created_time":
    case "last_modified_time":
      return text(value === undefined ? "" : formatDateFieldValue(value, field, scene.language));
    case "user":
    case "created_by":
    case "last_modified_by": {
      const data = listOf(value).map((id) => {
        const { name, avatarUrl } = scene.people[String(id)] ?? { name: scene.unknownPerson };
        return { id: String(id), name, ...(avatarUrl && { avatarUrl }) };
      });
      return { type: "User", data, displayData: data.map(({ name }) => name).join(", ") };
    }
    case "link": {
      const data = (listOf(value) as LinkedRecord[]).map(({ id, title }) => ({
        id,
        title: title || scene.untitledRecord,
      }));
      return { type: "Link", data, displayData: data.map(({ title }) => title).join(", ") };
    }
    case "attachment":
      return {
        type: "Attachment",
        data: (listOf(value) as AttachmentReference[]).map((file) => ({
          id: file.reference_id,
          url: file.smThumbnailUrl ?? file.thumbnail_url ?? file.url ?? "",
          name: file.name,
          mimeType: file.mime_type ?? "",
        })),
      };
    case "long_text":
      return { ...text(value), isWrap: true };
    case "url":
      return { ...text(value), isLink: true };
    case "text":
    case "email":
    case "phone":
      return text(value);
  }
}

/** A cell's value with the files that are on their way into it. */
export function withFiles(
  cell: GridCell,
  coming: readonly { id: string; file: File; picture?: string; progress: number }[],
): GridCell {
  if (cell.type !== "Attachment" || coming.length === 0) return cell;
  const data = coming.map(({ id, file, picture = "", progress }) => ({
    id,
    url: picture,
    name: file.name,
    mimeType: file.type,
    uploading: true,
    uploadProgress: progress,
  }));
  return { ...cell, data: [...cell.data, ...data] };
}

const text = (value: unknown): Extract<GridCell, { type: "Text" }> => {
  const data =
    value === undefined || value === null
      ? ""
      : typeof value === "object"
        ? JSON.stringify(value)
        : String(value as string);
  return { type: "Text", data, displayData: data };
};

const choices = new WeakMap<object, ReturnType<typeof readChoices>>();

/** The colours and names of a field's choices, worked out once for each change of the field. */
function choicesOf({ options }: Pick<TableField, "options">) {
  let found = choices.get(options);
  if (!found) choices.set(options, (found = readChoices(options)));
  return found;
}

function readChoices({ choices: list }: TableField["options"]) {
  const choiceMap: Record<string, CellChoice> = {};
  const labels = new Map<string, string>();
  for (const choice of Array.isArray(list) ? list : []) {
    const label = choice.label || choice.value;
    labels.set(choice.value, label);
    choiceMap[label] = { id: choice.value, name: label, ...choiceChipColors(choice) };
  }
  return { choiceMap, labelOf: (value: string) => labels.get(value) ?? value };
}
