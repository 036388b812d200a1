import { setImmediate as nextTurn } from "node:timers/promises";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { type Query, withQuery } from "#protocol/api/path.ts";
import {
  type BatchAnswer,
  COLLECTION,
  type CollectionRecord,
  CONTEXT_ITEM,
  type ItemPage,
} from "#protocol/api/resource.ts";
import { createPages } from "../backend/resources/testing.ts";
import { startTestBackend } from "../backend/testing.ts";

const RESOURCES = 50_000;
const AT_ONCE = 500;
const RUNS = 15;

/** One person's Drive with many documents in one folder. */
export default async function measureLibrary(): Promise<Record<string, string>> {
  const backend = await startTestBackend();
  try {
    const { id: userId, token } = await backend.signUp();
    const { id: organizationId } = await backend.createTeam({ id: userId, token } as never);
    const ask = async <Data>(method: string, path: string, body?: unknown) =>
      (await backend.request<Data>(method, path, { token, body })).data!;
    const pages = createPages(backend.resources, "kivdoc");
    const addedIn = await timeOf(async () => {
      for (let number = 0; number < RESOURCES; number++) {
        const title = `季度报告 ${(number * 7919) % RESOURCES}`;
        pages.add({ organization_id: organizationId, owner_id: userId, title });
        if (number % 100 === 0) await nextTurn();
      }
    });
    const list = (query: Query) => () =>
      ask<ItemPage>(
        "GET",
        withQuery(ORGANIZATION.CONTEXT_ITEMS(organizationId), {
          view: "own",
          collection_id: "root",
          ...query,
        }),
      );
    const last = RESOURCES / 100;

    const figures = {
      "library: one more document in the lists": addedIn / RESOURCES,
      "library: first page of 50,000": await medianOf(list({})),
      "library: last page": await medianOf(list({ page: last })),
      "library: last page by title": await medianOf(list({ page: last, sort: "title" })),
      "library: first page, oldest first": await medianOf(list({ direction: "asc" })),
      "library: first page of everything": await medianOf(
        list({ collection_id: undefined, view: undefined }),
      ),
      "library: folders": await medianOf(() =>
        ask("GET", withQuery(COLLECTION.LIST, { organization_id: organizationId })),
      ),
    };
    const { id: folder } = await ask<CollectionRecord>("POST", COLLECTION.CREATE, {
      organization_id: organizationId,
      name: "Old",
    });
    const item_ids: string[] = [];
    for (let page = 1; item_ids.length < AT_ONCE; page++)
      item_ids.push(...(await list({ page })()).items.map(({ id }) => id));
    const moved = await timeOf(() =>
      ask<BatchAnswer>("POST", CONTEXT_ITEM.MOVE, { item_ids, collection_id: folder }),
    );
    const trashed = await timeOf(() => ask<BatchAnswer>("POST", CONTEXT_ITEM.TRASH, { item_ids }));
    return Object.fromEntries(
      Object.entries({ ...figures, "library: 500 moved": moved, "library: 500 trashed": trashed }).map(
        ([name, time]) => [name, `${time.toFixed(time < 10 ? 1 : 0)} ms`],
      ),
    );
  } finally {
    await backend.close();
  }
}

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

async function medianOf(work: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < RUNS; run++) times.push(await timeOf(work));
  return times.sort((a, b) => a - b)[RUNS >> 1]!;
}
