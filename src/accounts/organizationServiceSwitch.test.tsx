/*
 * Renders both hooks side by side against a host whose answers are released by hand, so that the
 * stages of moving between two organisations can be looked at while a request is still open.
 */
import { renderHook, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { useOfferedServices, useOrganizationServiceSwitch } from "./organizationServiceSwitch.ts";

afterEach(() => {
  delete window.Norvane;
});

test("a service counts as off until the organisation asked for has answered; its entry stays meanwhile", async () => {
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  const answers: Record<string, PromiseWithResolvers<unknown>> = {
    first: Promise.withResolvers(),
    second: Promise.withResolvers(),
  };
  const answerOf = (organizationId: string, enabled: boolean) =>
    answers[organizationId]!.resolve({
      status: 200,
      headers: {},
      data: { success: true, data: { services: { daemon_control: { enabled } } } },
    });
  // Tells by the id within the address whose services are asked for, so neither id may occur in
  // the other's address.
  const asked = ({ url }: { url: string }) => Object.keys(answers).find((id) => url.includes(id))!;
  window.Norvane = { apiRequest: (request: { url: string }) => answers[asked(request)]!.promise } as never;

  const { result, rerender } = renderHook(
    ({ id }) => ({
      ...useOrganizationServiceSwitch("daemon_control", id),
      isOffered: useOfferedServices(id)("daemon_control"),
    }),
    { initialProps: { id: "first" } },
  );
  expect(result.current.isOffered).toBeUndefined();
  answerOf("first", true);
  await waitFor(() => expect(result.current.enabled).toBe(true));
  rerender({ id: "second" });
  // The first one's data stands in as a placeholder: the switch disregards it and says off, the
  // list entry takes it and stays on.
  expect(result.current).toEqual({ enabled: false, reason: "", isOffered: true });
  answers["second"]!.reject(new Error("offline"));
  rerender({ id: "first" });
  await waitFor(() => expect(result.current.enabled).toBe(true));
});
