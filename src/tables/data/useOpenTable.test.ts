/*
 * Takes one mounted hook through the loss of its organisation: the table loads, a reset ends it,
 * and the hook must open it anew without a remount.
 */
import { renderHook, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { ApiError, apiService } from "#src/services/api.ts";
import { runResetActions } from "#src/services/resets.ts";
import { useOpenTable } from "./useOpenTable.ts";

test("a pane whose organisation was lost asks for its table again", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const call = vi.spyOn(apiService, "call").mockResolvedValue({ organization_id: "club" } as never);
  const { result } = renderHook(() => useOpenTable("boats"));
  const statusOf = () => result.current?.session.store.getState();
  await waitFor(() => expect(statusOf()?.table?.organization_id).toBe("club"));

  // The refusal is set before the reset, since reopening asks again at once; a status of "refused"
  // shows that a second request went out.
  call.mockRejectedValue(new ApiError("no member", 403));
  await runResetActions("organizationLost", "club");
  await waitFor(() => expect(statusOf()).toMatchObject({ status: "refused", table: null }));
});
