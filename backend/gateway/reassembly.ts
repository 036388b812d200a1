/*
 * Rebuilds a large message from numbered pieces. Each call takes one piece, checks it against what
 * the first piece of its frame announced, and returns the text once the last has come and length
 * and hash agree. A piece that doesn't fit discards its whole frame, and others continue.
 */
import { createHash } from "node:crypto";
import { FRAGMENT_ENCODING, GATEWAY_ERROR, GATEWAY_LIMIT } from "#protocol/gateway.ts";
import { z } from "zod";
import { FRAME_TIME, OPEN_FRAMES } from "./limits.ts";
import { Refusal } from "./refusal.ts";

const fragment = z.object({
  frame_id: z.string().min(1).max(100),
  index: z.number().int().min(0),
  count: z.number().int().min(1).max(GATEWAY_LIMIT.FRAME_FRAGMENTS),
  total_bytes: z.number().int().min(1).max(GATEWAY_LIMIT.LOGICAL_FRAME_BYTES),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
  encoding: z.literal(FRAGMENT_ENCODING),
  data: z.string(),
});

type Fragment = z.infer<typeof fragment>;

interface OpenFrame extends Pick<Fragment, "count" | "total_bytes" | "sha256"> {
  pieces: Buffer[];
  startedAt: number;
}

/** Puts messages together that came in pieces. Each connection has its own. */
export function createReassembly(now: () => number) {
  const frames = new Map<string, OpenFrame>();

  /** The whole message once its last piece is here; throws when the pieces don't make one. */
  return function take(payload: unknown): string | undefined {
    const { frame_id: id, index, data, ...rest } = fragment.parse(payload);
    // Comes before the count below, so that abandoned frames take no room from new ones.
    forgetOld();
    const frame = frames.get(id) ?? { ...rest, pieces: [], startedAt: now() };
    frames.set(id, frame);
    try {
      // The new frame is already counted: four may be open, and a fifth is refused and removed
      // again in the catch.
      if (frames.size > OPEN_FRAMES) throw invalid("too many messages in pieces at once");
      return add(frame, rest, index, data) ? finish(id, frame) : undefined;
    } catch (error) {
      frames.delete(id);
      throw error;
    }
  };

  /** Adds a piece; true when nothing is missing any more. They come in order, as the socket keeps it. */
  function add(
    frame: OpenFrame,
    { count, total_bytes, sha256 }: Omit<OpenFrame, "pieces" | "startedAt">,
    index: number,
    data: string,
  ): boolean {
    const isSame = count === frame.count && total_bytes === frame.total_bytes && sha256 === frame.sha256;
    // With two pieces held, only index 2 fits. Repeats and gaps are refused.
    if (!isSame || index !== frame.pieces.length) throw invalid("the piece does not fit the others");
    frame.pieces.push(Buffer.from(data, "base64"));
    const bytes = frame.pieces.reduce((sum, piece) => sum + piece.length, 0);
    // Checked at every piece, so a frame can't grow far beyond its announced size before it is
    // refused.
    if (bytes > frame.total_bytes) throw invalid("the pieces hold more than was announced");
    return frame.pieces.length === frame.count;
  }

  function finish(id: string, frame: OpenFrame): string {
    frames.delete(id);
    const bytes = Buffer.concat(frame.pieces);
    const digest = createHash("sha256").update(bytes).digest("hex");
    if (bytes.length !== frame.total_bytes || digest !== frame.sha256)
      throw invalid("the pieces do not make the announced message");
    // Decoded only when joined, since a piece may end in the middle of a character.
    return bytes.toString("utf8");
  }

  function forgetOld() {
    for (const [id, { startedAt }] of frames) if (startedAt < now() - FRAME_TIME) frames.delete(id);
  }
}

const invalid = (reason: string) => new Refusal(GATEWAY_ERROR.FRAGMENT_INVALID, reason);
