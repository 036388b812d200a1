import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { ApiError, apiService } from "#src/services/api.ts";
import FilePane from "./filePane.tsx";

test("whoever may not read a file any more is told so, and can ask for it", async () => {
  vi.spyOn(apiService, "call").mockRejectedValue(new ApiError("No", 403, { code: "ACCESS_DENIED" }));
  const meta = { resource_id: "f", organization_id: "o" };
  const tab = { tabKey: "file:f", type: "file", id: "f", title: "Offer.txt", meta };
  const context = { spaceId: null, tabScopeKey: "drive", isPaneActive: true, isVisible: true };
  render(
    <QueryClientProvider client={new QueryClient()}>
      <FilePane tab={tab} context={context as never} />
    </QueryClientProvider>,
  );
  expect((await screen.findByRole("alertdialog")).textContent).toContain("Offer.txt");
  expect(screen.getAllByRole("button", { name: /申请/ })).toHaveLength(1);
});
