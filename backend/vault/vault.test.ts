/*
 * Tests the vault through real HTTP requests to one backend that both tests share. Each test signs
 * up its own people, so entries of one do not show up in the other. They cover who may read the
 * plain values, what reaches the disk, and how entries are kept apart by owner.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { FOR_PAGE_HEADER } from "#protocol/api/notice.ts";
import { VAULT, type VaultEntry } from "#protocol/api/vault.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

/**
 * `more` is spread last, so an `id` or other `values` replace the defaults.
 */
const add = async ({ token }: TestPerson, more: object = {}) =>
  backend.request<VaultEntry>("POST", VAULT.ADD, {
    token,
    body: {
      category: "api_key",
      display_name: "Shop",
      service_name: "shop",
      values: { key: "sk-0123456789abcdef" },
      ...more,
    },
  });

it("gives keys to the host alone: pages see masks, and the database holds neither", async () => {
  const ada = await backend.signUp();
  const { id, masked_data } = (await add(ada)).data!;
  expect(masked_data).toEqual({ key: "••••cdef" });
  const { token } = ada;
  expect((await backend.request("GET", VAULT.READ(id), { token })).data).toEqual({
    values: { key: "sk-0123456789abcdef" },
  });
  const forPage = await backend.request("GET", VAULT.READ(id), {
    token,
    headers: { [FOR_PAGE_HEADER]: "1" },
  });
  expect(forPage.status).toBe(403);
  // Fresh writes may still be in the write-ahead log, so both files are searched. The stored mask
  // ends in "cdef" and cannot match the longer text sought.
  const folder = join(backend.dataDir, "backend");
  for (const file of ["norvane.db", "norvane.db-wal"])
    expect(readFileSync(join(folder, file)).includes("0123456789abcdef")).toBe(false);
});

it("keeps people's keys apart, and an entry's id when its key is replaced", async () => {
  const [ada, ben] = [await backend.signUp(), await backend.signUp()];
  const { id } = (await add(ada)).data!;
  // Ben's insert meets Ada's row, whose owner differs, so nothing changes and the answer is 404.
  expect((await add(ben, { id, values: { key: "stolen" } })).status).toBe(404);
  expect((await backend.request("GET", VAULT.READ(id), { token: ben.token })).status).toBe(404);
  await backend.request("DELETE", VAULT.DELETE(id), { token: ben.token });

  await add(ada, { id, values: { key: "renewed" } });
  const read = await backend.request("GET", VAULT.READ(id), { token: ada.token });
  expect(read.data).toEqual({ values: { key: "renewed" } });
  const list = (query: object) =>
    backend.request<VaultEntry[]>("GET", `${VAULT.LIST}?${new URLSearchParams({ ...query })}`, {
      token: ada.token,
    });
  // One entry, not two: the second `add` with the same id updated the row.
  expect((await list({ category: "api_key" })).data).toHaveLength(1);
  expect((await list({ category: "connector" })).data).toHaveLength(0);
});
