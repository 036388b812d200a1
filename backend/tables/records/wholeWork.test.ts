/*
 * Crashes the backend while 3000 records are being updated by a filter, and expects each of them
 * to hold its old value again afterwards. The first request only fetches the token with which the
 * second one starts the change.
 */
import { expect, it } from "vitest";
import { RECORD, TABLE_EVENT, TABLE_QUERY } from "#protocol/api/table.ts";
import { startWithTable } from "../testing.ts";

it("a change of many records that a crash breaks off is gone after the next start", async () => {
  const { backend, client, ann, table } = await startWithTable();
  for (let some = 0; some < 3; some++)
    await client.fill(ann, table, ...Array.from({ length: 1000 }, () => ({ 名称: "before" })));
  const request = {
    filters: [{ id: "", field_id: "名称", operator: "is", value: "before" }],
    data: { 名称: "after" },
  };
  const change = (confirm_token?: string) =>
    client.send(ann, "POST", TABLE_QUERY.UPDATE_BY_FILTER(table.id), {
      ...request,
      ...(confirm_token && { confirm_token }),
    });
  const counts = async () => {
    const count = async (search: string) =>
      (await client.send(ann, "GET", `${RECORD.LIST(table.id)}?search=${search}` as never)).data as never;
    const [before, after] = (await Promise.all([count("before"), count("after")])) as {
      matched_total: number;
    }[];
    return [before!.matched_total, after!.matched_total];
  };

  // Subscribed before the change is asked for, so its first delta can't be missed; the crash then
  // comes after something was written.
  const begun = new Promise<void>((resolve) => {
    backend.events.subscribe(({ type }) => type === TABLE_EVENT.DELTA && resolve());
  });
  // The crash may break off the request itself, which must not fail the test.
  const changing = change((await change()).data!.confirm_token).catch(() => undefined);
  await begun;
  await backend.crash();
  await changing;
  // Taking back goes in slices, so counts such as [2000, 1000] may show on the way.
  await expect.poll(counts, { timeout: 30_000 }).toEqual([3000, 0]);
  await backend.close();
});
