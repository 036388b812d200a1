import { parentPort, workerData } from "node:worker_threads";
import { putBack } from "#protocol/host/frames.ts";
import { parseJson } from "../core/unreadJson.ts";
import { takeLarge, type Unread, writeParts } from "./largeReply.ts";

/** Reads large JSON and writes it for a page, while the host goes on with everything else. */
const { rest, unread } = workerData as Unread;
const read = unread.map(({ at, bytes }) => ({ at, value: parseJson(new TextDecoder().decode(bytes)) }));
for (const part of writeParts(takeLarge(putBack(rest, read)))) {
  parentPort?.postMessage(part, [part.buffer]);
}
