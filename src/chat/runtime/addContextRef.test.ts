/*
 * Checks for four pairs of reference type and target device whether the reference is kept as one,
 * becomes an attachment or is refused. Devices, session and `fetch` are set up by hand, and the
 * outcome is read from the conversation's composer.
 */
import { expect, test, vi } from "vitest";
import type { ChatSession } from "#protocol/api/chat.ts";
import type { DeviceRecord } from "#protocol/api/device.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { addContextRef } from "./addContextRef.ts";
import { composerContent } from "./composerState.ts";
import { useChatStore } from "./useChatStore.ts";

test.each([
  ["a file goes along to an agent on another computer", "code_file", "desk", [0, 1, true]],
  ["a folder can't", "folder", "desk", [0, 0, false]],
  ["a document is the same everywhere", "document", "desk", [1, 0, true]],
  ["an agent of this computer finds the file itself", "code_file", "laptop", [1, 0, true]],
])("%s", async (_name, type, target_device_id, [references, attachments, isAdded]) => {
  const devices = ["desk", "laptop"].map((id) => ({ id, fingerprint: id }) as DeviceRecord);
  // This computer is `laptop`, so a session that targets `desk` has its agent elsewhere.
  useDeviceStore.setState({ currentDevice: devices[1]!, devices });
  // An id of its own for each row keeps the composer contents of the rows apart.
  const id = `${type} on ${target_device_id}`;
  useChatStore.getState().upsertSessionInSpace("w", { id, space_id: "w", target_device_id } as ChatSession);
  vi.stubGlobal(
    "fetch",
    vi.fn(async () => new Response("Ada, Ben")),
  );
  const ref = { id: "r", type, resourceId: "/home/ada/guests.txt", label: "guests.txt" };
  expect(addContextRef(`conversation:${id}`, ref)).toBe(isAdded);
  const content = () => composerContent(`conversation:${id}`);
  // `addContextRef` returns true before the file has been fetched, so the attachment may come
  // later.
  await vi.waitFor(() => expect(content().attachments).toHaveLength(attachments as number));
  expect(content().contextRefs).toHaveLength(references as number);
});
