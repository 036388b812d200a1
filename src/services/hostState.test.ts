import { afterEach, expect, test, vi } from "vitest";
import type { HostBack } from "#protocol/host/desktop.ts";
import { createHostState } from "./hostState.ts";

afterEach(() => delete window.Norvane);

test("a host that was started again hears what the last one knew", async () => {
  let comeBack = (_back: HostBack) => {};
  const onHostBack = (listener: typeof comeBack) => {
    comeBack = listener;
    return () => undefined;
  };
  window.Norvane = { system: { onHostBack } };
  const push = vi.fn(async (_permissions: object) => undefined);
  const permissions = createHostState("the permissions", push);

  for (let time = 0; time < 2; time++) {
    permissions.tell({ shell: "block" });
    await Promise.resolve();
  }
  expect(push).toHaveBeenCalledOnce();
  comeBack({ isNew: true });
  expect(push.mock.calls).toEqual([[{ shell: "block" }], [{ shell: "block" }]]);
});
