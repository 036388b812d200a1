import { setTimeout as sleep } from "node:timers/promises";
import type { Context } from "hono";
import { answer, answerFailure } from "../../core/http.ts";
import { SECOND } from "../../core/time.ts";

/** How long to work in silence: whoever asked gives up after half a minute of it. */
const PATIENCE = 10 * SECOND;

/**
 * Answers work that may take minutes. When it does, blanks come before the answer, which JSON ignores; a failure then
 * only stands in the envelope.
 */
export async function answerPatiently(c: Context, work: Promise<unknown>): Promise<Response> {
  const isQuick = await Promise.race([work.then(() => true), sleep(PATIENCE, false, { ref: false })]);
  if (isQuick) return answer(c, await work);

  const end = work.then(
    (data) => answer(c, data),
    (error: unknown) => answerFailure(error, c),
  );
  const encoder = new TextEncoder();
  const body = new ReadableStream<Uint8Array>({
    async pull(stream) {
      const done = await Promise.race([end, sleep(PATIENCE, undefined, { ref: false })]);
      stream.enqueue(encoder.encode(done ? await done.text() : " "));
      if (done) stream.close();
    },
  });
  return new Response(body, { headers: { "Content-Type": "application/json" } });
}
