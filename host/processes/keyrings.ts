import type { ChildProcess } from "node:child_process";
import type { Writable } from "node:stream";

/**
 * Linux keeps keys for the person's sign-ins, such as tickets of Kerberos, where no folder shows them: whatever starts in
 * their session reads them there. To programs in a box the system says that it knows no such place.
 */

/** The file by which `bwrap` gets the filter. */
export const FILTER_AT = 4;

/** How the system names a processor, and the first of its three calls about keys. */
const CALLS: [processor: number, first: number][] = [
  [0xc000003e, 248], // x64
  [0x40000003, 286], // programs of 32 bits there
  [0xc00000b7, 217], // arm64
  [0x40000028, 309], // programs of 32 bits there
];

/** Steps of the system's own small language: what to do, how far to go on if so and if not, and a number. */
const step = (what: number, number: number, ifSo = 0, ifNot = 0) => {
  const bytes = Buffer.alloc(8);
  bytes.writeUInt16LE(what);
  bytes.writeUInt8(ifSo, 2);
  bytes.writeUInt8(ifNot, 3);
  bytes.writeUInt32LE(number, 4);
  return bytes;
};
const [LOAD, AND, IS, IS_AT_LEAST, IS_MORE, ANSWER] = [0x20, 0x54, 0x15, 0x35, 0x25, 0x06];
const [CALL, PROCESSOR] = [0, 4];
const ALLOW = step(ANSWER, 0x7fff0000);
const NO_SUCH_CALL = step(ANSWER, 0x00050000 + 38);

const FILTER = Buffer.concat([
  step(LOAD, PROCESSOR),
  ...CALLS.flatMap(([processor, first]) => [
    step(IS, processor, 0, 6),
    step(LOAD, CALL),
    // x64 knows each of them by a second number
    step(AND, 0xbfffffff),
    step(IS_AT_LEAST, first, 0, 2),
    step(IS_MORE, first + 2, 1, 0),
    NO_SUCH_CALL,
    ALLOW,
  ]),
  ALLOW,
]);

/** Hides the system's keyrings from what was just started with a pipe at `FILTER_AT`. */
export function hideKeyrings({ stdio }: ChildProcess): void {
  const filter = stdio[FILTER_AT] as Writable | null | undefined;
  // where it could not start, nobody reads it
  filter?.on("error", () => undefined).end(FILTER);
}
