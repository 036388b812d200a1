import { constants } from "node:os";

const SQLITE_FULL = 13;
/** The error by which the database speaks of a person's share that is used up. */
const SQLITE_CANT_WRITE = 778;

/**
 * Whether an error means a full disk, as the system or the database says it. On a shared disk a person's own share may
 * be full, which Node has no code for.
 */
export function isDiskFull(error: unknown): boolean {
  const { code, errno, errcode } = (error ?? {}) as { code?: string; errno?: number; errcode?: number };
  return (
    code === "ENOSPC" ||
    errno === -constants.errno.EDQUOT ||
    errcode === SQLITE_FULL ||
    errcode === SQLITE_CANT_WRITE
  );
}

/**
 * Keeps the program alive while the disk is full: work that nobody waits for, such as a timer's, fails alone. Nor could
 * the program start again: its end would take along what people have in their windows and can't save yet.
 */
export function surviveFullDisk(): void {
  process.on("uncaughtException", (error) => {
    // which ends the program, as if nobody had listened
    if (!isDiskFull(error)) throw error;
    console.error(error);
  });
}
