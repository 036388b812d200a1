/*
 * Checks that the entries of a mounted useNewTabEntries follow the disabled apps of its workspace.
 * Each switchOff writes the settings straight into the shared query cache, so the hook must pick
 * up the change without being rendered anew by the test.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { renderHook, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { queryClient } from "#src/services/queryClient.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { useNewTabEntries } from "./newTabMenu.tsx";

// Entries carry the type, but the settings name the appId: disabling "notes" has to remove the
// entry "note".
for (const type of ["note", "sketch"])
  contextRegistry.register({
    type,
    appId: `${type}s`,
    renderPane: () => null,
    create: async () => undefined,
    quickAction: { icon: null, labelKey: "context:label.newTab", shortLabelKey: "context:label.newTab" },
  });

test("what is switched off for a workspace can't be begun there", async () => {
  const switchOff = (disabled_apps: string[]) =>
    queryClient.setQueryData(["space-app-settings", "w1"], { apps: [], disabled_apps });
  switchOff([]);
  const { result } = renderHook(() => useNewTabEntries({ spaceId: "w1", tabScopeKey: "s" }), {
    wrapper: ({ children }) => <QueryClientProvider client={queryClient}>{children}</QueryClientProvider>,
  });
  // Reads result.current at each call, so waitFor sees the list of the latest render.
  const offered = () => result.current.map(({ id }) => id);
  expect(offered()).toEqual(["note", "sketch"]);
  switchOff(["notes"]);
  await waitFor(() => expect(offered()).toEqual(["sketch"]));
});
