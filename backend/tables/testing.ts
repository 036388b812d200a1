import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import type { Endpoint } from "#protocol/api/path.ts";
import { type PresignAnswer, STORAGE, type StoredFileRecord } from "#protocol/api/storage.ts";
import {
  type CreateFieldRequest,
  type CreateTableRequest,
  FIELD,
  RECORD,
  TABLE,
} from "#protocol/api/table.ts";
import type { LinkedRecord, TableField, TableInfo, TableRecord } from "#protocol/tables/model.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

/** A backend with a table of Ann's, whose colleague Bob doesn't have it yet. */
export async function startWithTable() {
  const backend = await startTestBackend();
  const team = await backend.createTeam();
  const client = createTableClient(backend, team.id);
  const [ann, bob] = [team.owner, await team.add("editor")];
  return { backend, client, ann, bob, table: await client.createTable(ann) };
}

/** What tests of tables ask a backend, as these people. */
export function createTableClient(backend: TestBackend, organization_id: string) {
  /** Sends what the endpoint takes; a refusal is an answer, too. */
  async function send<Method extends string, Answer, Input>(
    person: TestPerson,
    method: Method,
    path: Endpoint<Method, Answer, Input>,
    body?: Input,
    headers: Record<string, string> = {},
  ): Promise<ApiEnvelope<Answer> & { status: number }> {
    return await backend.request<Answer>(method, path, {
      token: person.token,
      body,
      headers: { "Accept-Language": "zh-CN", ...headers },
    });
  }

  return {
    send,

    async createTable(person: TestPerson, request: Partial<CreateTableRequest> = {}): Promise<TableInfo> {
      const { data } = await send(person, "POST", TABLE.CREATE, {
        organization_id,
        name: "客户",
        ...request,
      });
      return data!;
    },

    /** A file of this person's that belongs to nothing yet; answers its id. */
    async upload(person: TestPerson, content: string): Promise<string> {
      const file = { file_name: "file.txt", file_size: content.length, content_type: "text/plain" };
      const { token } = person;
      const { data } = await backend.request<PresignAnswer>("POST", STORAGE.PRESIGN, {
        token,
        body: { ...file, organization_id },
      });
      const headers = { "Content-Type": file.content_type };
      await fetch(data!.presigned_url, { method: "PUT", body: content, headers });
      const body = { object_key: data!.object_key };
      return (await backend.request<StoredFileRecord>("POST", STORAGE.CONFIRM, { token, body })).data!
        .file_id;
    },

    createField: (person: TestPerson, { id: table_id }: TableInfo, field: Partial<CreateFieldRequest>) =>
      send(person, "POST", FIELD.CREATE, { table_id, name: "Field", field_type: "text", ...field }),

    async fieldsOf(person: TestPerson, { id }: TableInfo): Promise<TableField[]> {
      return (await send(person, "GET", FIELD.LIST(id))).data?.fields ?? [];
    },

    /** Records with these cells, by the names of their fields. */
    async fill(
      person: TestPerson,
      { id: table_id }: TableInfo,
      ...records: Record<string, unknown>[]
    ): Promise<TableRecord[]> {
      const request = { table_id, records, fieldKeyType: "name" as const };
      const { data } = await send(person, "POST", RECORD.BULK_CREATE, request);
      if (data!.errors.length > 0) throw new Error(data!.errors.map(({ message }) => message).join("\n"));
      return data!.records;
    },
  };
}

export type TableClient = ReturnType<typeof createTableClient>;

/** The same numbers each time. */
export function createDice(seed: number) {
  let state = seed;
  return (sides: number) => {
    state = (state * 1103515245 + 12345) % 2 ** 31;
    return Math.floor((state / 2 ** 31) * sides);
  };
}

/** Links by their records alone: their titles are those of today, and their order hangs on where other records stand. */
export const plainCells = (cells: TableRecord["fields"] = {}) =>
  Object.fromEntries(
    Object.entries(cells).map(([id, value]) => [
      id,
      Array.isArray(value) ? value.map((item) => (item as LinkedRecord).id ?? item).toSorted() : value,
    ]),
  );
