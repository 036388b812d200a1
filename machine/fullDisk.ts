const SQLITE_FULL = 13;

/** As the system or the database says it. */
export function isDiskFull(error: unknown): boolean {
  const { code, errcode } = (error ?? {}) as { code?: string; errcode?: number };
  return code === "ENOSPC" || errcode === SQLITE_FULL;
}

/**
 * While the disk is full, work that nobody waits for, such as a timer's, fails alone. Nor could the program start again:
 * its end would take along what people have in their windows and can't save yet.
 */
export function surviveFullDisk(): void {
  process.on("uncaughtException", (error) => {
    // which ends the program, as if nobody had listened
    if (!isDiskFull(error)) throw error;
    console.error(error);
  });
}
