import { valuesOfRecord } from "#protocol/agent/recordValues.ts";
import { isRecord, text } from "#src/bridge/values.ts";

type Input = Readonly<Record<string, unknown>>;

/** A record as an agent wants it. Without an id it is new, without values it would go. */
export interface ProposedRecord {
  id?: string | undefined;
  values?: Input;
}

const RECORD_TOOLS: Readonly<Record<string, (input: Input) => readonly unknown[] | undefined>> = {
  create_table: ({ records = [] }) => listOf(records, newRecord),
  create_record: ({ data }) => listOf([data], newRecord),
  batch_create_records: ({ records }) => listOf(records, newRecord),
  update_record: ({ record_id, data }) =>
    text(record_id) && isRecord(data) ? [{ id: record_id, values: data }] : undefined,
  batch_update_records: ({ records }) => listOf(records, changedRecord),
  delete_record: ({ record_id }) => listOf([record_id], lostRecord),
  batch_delete_records: ({ record_ids }) => listOf(record_ids, lostRecord),
};

/** The records that a call would write; nothing where it has another form: then people see all of it as it came. */
export const proposedRecords = (toolName: string, input: Input): readonly ProposedRecord[] | undefined =>
  Object.hasOwn(RECORD_TOOLS, toolName)
    ? (RECORD_TOOLS[toolName]!(input) as ProposedRecord[] | undefined)
    : undefined;

const newRecord = (values: unknown) => (isRecord(values) ? { values: valuesOfRecord(values) } : undefined);
const lostRecord = (id: unknown) => (text(id) ? { id } : undefined);
function changedRecord(record: unknown) {
  if (!isRecord(record) || !text(record["record_id"])) return undefined;
  const { record_id: id, ...values } = record;
  return { id, values: valuesOfRecord(values) };
}

function listOf(items: unknown, read: (item: unknown) => object | undefined): object[] | undefined {
  if (!Array.isArray(items)) return undefined;
  const found = items.map(read);
  return found.every((item) => item !== undefined) ? found : undefined;
}
