/** A program whose output goes to a full disk, or to a terminal that was closed, goes on without it. */
export function surviveLostOutput(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => undefined);
}
