import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { STORAGE } from "#protocol/api/storage.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import FilePane from "./filePane.tsx";

function open(tab: { id: string; resource_id: string; title: string }) {
  const meta = { resource_id: tab.resource_id, organization_id: "o" };
  const context = { spaceId: null, tabScopeKey: "drive", isPaneActive: true, isVisible: true };
  render(
    <QueryClientProvider client={new QueryClient()}>
      <FilePane tab={{ ...tab, tabKey: `file:${tab.id}`, type: "file", meta }} context={context as never} />
    </QueryClientProvider>,
  );
}

test("whoever may not read a file any more is told so, and can ask for it", async () => {
  vi.spyOn(apiService, "call").mockRejectedValue(new ApiError("No", 403, { code: "ACCESS_DENIED" }));
  open({ id: "f", resource_id: "f", title: "Offer.txt" });
  expect((await screen.findByRole("alertdialog")).textContent).toContain("Offer.txt");
  expect(screen.getAllByRole("button", { name: /申请/ })).toHaveLength(1);
});

test("who saves a file before it shows gets that file, and not the entry's number in its library", () => {
  const call = vi.spyOn(apiService, "call").mockReturnValue(new Promise(() => {}));
  open({ id: "entry", resource_id: "stored", title: "Offer.txt" });
  fireEvent.click(screen.getByRole("button", { name: "另存为…" }));
  expect(call).toHaveBeenLastCalledWith(STORAGE.FILE("stored"));
});
