import type { IpcEnvelope } from "#protocol/host/envelope.ts";
import { type BridgeEvents, HOST_PATHS } from "#protocol/host/messages.ts";
import type { OssOperations } from "#protocol/host/oss.ts";
import type { HostConnection } from "./connection.ts";
import { PlatformIpcError } from "./platformIpcError.ts";

type Progress = BridgeEvents["oss:progress"];

const CHANNEL = "oss:putPresignedObject";

/** Sends the bytes to the host in a request of their own; the host streams them on and tells how far it is. */
export function createUpload(
  connection: Pick<HostConnection, "listen">,
): OssOperations["putPresignedObject"] {
  return async ({ uploadId, presignedUrl, data, contentType }, onProgress) => {
    const stopListening = connection.listen("oss:progress", (payload) => {
      const { uploadId: id, loaded, total } = payload as Progress;
      if (id === uploadId) onProgress?.({ loaded, total });
    });
    try {
      const response = await fetch(HOST_PATHS.UPLOAD, {
        method: "POST",
        headers: {
          "Content-Type": contentType,
          "X-Upload-Id": encodeURIComponent(uploadId),
          "X-Upload-To": encodeURIComponent(presignedUrl),
        },
        body: data,
      });
      if (!response.ok)
        throw failure("IPC_REJECT", `The desktop host refused the upload (${response.status}).`);
      const reply = (await response.json()) as IpcEnvelope<{ status: number; bodyText?: string }>;
      if (!reply.ok)
        throw new PlatformIpcError({ ...reply.error, ipc_channel: CHANNEL, trace_id: reply.trace_id });
      return reply.data;
    } catch (error) {
      throw error instanceof PlatformIpcError ? error : failure("IPC_REJECT", String(error));
    } finally {
      stopListening();
    }
  };
}

function failure(code: string, message: string): PlatformIpcError {
  return new PlatformIpcError({ code, message, ipc_channel: CHANNEL });
}
