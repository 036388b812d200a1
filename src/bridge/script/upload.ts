import type { IpcEnvelope } from "#protocol/host/envelope.ts";
import { type BridgeEvents, HOST_PATHS, PAGE_KEY } from "#protocol/host/messages.ts";
import type { OssOperations, PresignedPut } from "#protocol/host/oss.ts";
import type { HostConnection } from "./connection.ts";
import { PlatformIpcError } from "./platformIpcError.ts";

type Progress = BridgeEvents["oss:progress"];

/**
 * A browser opens six connections to the host, for all windows together: while uploads held them all, no pane could
 * load and no large answer arrive.
 */
const UPLOADS_AT_ONCE = 4;

const CHANNEL = "oss:putPresignedObject";

/** Sends the bytes to the host in a request of their own; the host streams them on and tells how far it is. */
export function createUploads(
  connection: Pick<HostConnection, "listen" | "pageKey">,
  cancelInHost: OssOperations["cancelPresignedObject"] | undefined,
): Partial<OssOperations> {
  const waiting = new Map<string, AbortController>();

  async function send({ uploadId, presignedUrl, data, contentType }: PresignedPut) {
    const response = await fetch(HOST_PATHS.UPLOAD, {
      method: "POST",
      headers: {
        "Content-Type": contentType,
        [PAGE_KEY.HEADER]: connection.pageKey(),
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
  }

  return {
    async putPresignedObject(request, onProgress) {
      const { uploadId } = request;
      const stopListening = connection.listen("oss:progress", (payload) => {
        const { uploadId: id, loaded, total } = payload as Progress;
        if (id === uploadId) onProgress?.({ loaded, total });
      });
      const turn = new AbortController();
      waiting.set(uploadId, turn);
      try {
        return await inTurn(turn.signal, () => {
          waiting.delete(uploadId);
          onProgress?.({ loaded: 0, total: request.data.size });
          return send(request);
        });
      } catch (error) {
        if (turn.signal.aborted) throw failure("UPLOAD_CANCELLED", "The upload was cancelled.");
        throw error instanceof PlatformIpcError ? error : failure("IPC_REJECT", String(error));
      } finally {
        waiting.delete(uploadId);
        stopListening();
      }
    },

    cancelPresignedObject:
      cancelInHost &&
      ((uploadId) => {
        waiting.get(uploadId)?.abort();
        return cancelInHost(uploadId);
      }),
  };
}

/** Waits for all places at once and takes the first that gets free, in whichever window. */
function inTurn<Result>(signal: AbortSignal, upload: () => Promise<Result>): Promise<Result> {
  const { promise, resolve, reject } = Promise.withResolvers<Result>();
  const hasPlace = new AbortController();
  const begin = async () => {
    if (hasPlace.signal.aborted) return;
    hasPlace.abort();
    const uploading = upload();
    resolve(uploading);
    await uploading.catch(() => undefined);
  };
  for (let place = 0; place < UPLOADS_AT_ONCE; place++)
    navigator.locks
      .request(`norvane-upload-${place}`, { signal: AbortSignal.any([signal, hasPlace.signal]) }, begin)
      // also told when another place was free first, which changes nothing any more
      .catch(reject);
  return promise;
}

function failure(code: string, message: string): PlatformIpcError {
  return new PlatformIpcError({ code, message, ipc_channel: CHANNEL });
}
