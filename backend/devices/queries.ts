/*
 * Lets a person look into a workspace's folder through the device that holds it. A request is
 * checked against the four known actions, its workspace is looked up for the sender, and the
 * question goes out as a "folder.query" order whose answer is passed back as it came. Failures of
 * the line are reworded for someone browsing files.
 */
import { z } from "zod";
import { DEVICE } from "#protocol/api/device.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure, failure, failuresOf } from "../core/failure.ts";
import { answer, readBody } from "../core/http.ts";
import { SECOND } from "../core/time.ts";
import { askDevice } from "./line.ts";

const path = z.string().min(1).max(4_096);

const question = z.discriminatedUnion("action", [
  z.object({ action: z.literal("fs.list_dir"), params: z.object({ path }) }),
  z.object({ action: z.literal("fs.read_preview"), params: z.object({ path }) }),
  z.object({ action: z.literal("git.status"), params: z.object({}) }),
  z.object({ action: z.literal("git.diff"), params: z.object({ file_path: path, staged: z.boolean() }) }),
]);

/**
 * Both halves parse the same body and their results are merged, so the fields of the action and
 * the common ones arrive as one object.
 */
const request = question.and(
  z.object({ space_id: z.string().min(1), timeout_seconds: z.number().positive().max(60).default(15) }),
);

interface Workspace {
  organization_id: string;
  device_id: string | null;
  working_dir: string | null;
}

/** Asks the device that has a workspace's folder what lies there. `find` answers only workspaces of that person. */
export function answerFolderQueries(
  backend: Backend,
  find: (userId: string, workspaceId: string) => Workspace | undefined,
): void {
  backend.api.post(DEVICE.QUERY, async (c) => {
    const { userId } = backend.sessions.signedIn(c.req);
    // What is left in `asked` is the action with its params, just what the device needs besides
    // the place.
    const { space_id, timeout_seconds, ...asked } = await readBody(c, request);
    const workspace = find(userId, space_id);
    if (!workspace) throw failure("PERMISSION_DENIED");
    const { organization_id, device_id: deviceId, working_dir } = workspace;
    if (!working_dir) throw queryFailure("WORKING_DIR_NOT_SET");
    if (!deviceId) throw queryFailure("DEVICE_RUNTIME_OFFLINE");
    const order = { ...asked, organization_id, working_dir };
    // The default of 15 seconds becomes 15 000 ms, the unit askDevice hands to its timer.
    const within = timeout_seconds * SECOND;
    const found = await askDevice(backend, { userId, deviceId }, "folder.query", order, { within }).catch(
      (error) => {
        // Only the line's own two failures are translated. A refusal by the device, such as
        // PATH_DENIED, keeps its code and message.
        const code = error instanceof ApiFailure ? error.code : "";
        if (code === "DEVICE_OFFLINE") throw queryFailure("DEVICE_RUNTIME_OFFLINE");
        if (code === "TASK_TIMEOUT") throw queryFailure("TASK_TIMEOUT");
        throw error;
      },
    );
    return answer<typeof DEVICE.QUERY>(c, found);
  });
}

/**
 * The failures of queries to devices. That one is away is no fault of this server, as a status from 500 on would say.
 */
const queryFailure = failuresOf({
  DEVICE_RUNTIME_OFFLINE: {
    status: 409,
    zh: "执行设备不在线，无法浏览文件",
    en: "The device that has these files is offline.",
  },
  TASK_TIMEOUT: {
    status: 409,
    zh: "执行设备响应超时，请稍后重试",
    en: "The device that has these files didn’t answer in time. Try again later.",
  },
  WORKING_DIR_NOT_SET: {
    status: 409,
    zh: "该工作空间还没有工作目录",
    en: "This workspace has no folder yet.",
  },
});
