/** What a terminal would show of this output in the end: without its colours, and of a line that was redrawn the last. */
export function plainOutput(output: string): string {
  return output
    .replace(CONTROLS, "")
    .split("\n")
    .map((line) => line.replace(/\r+$/, "").split("\r").at(-1) ?? "")
    .join("\n")
    .trimEnd();
}

/** Signs in a command's output for colours, moves of the cursor, and titles of the window. */
const CONTROLS =
  // oxlint-disable-next-line no-control-regex -- they are what is looked for
  /\u001b(?:\[[\d;:?<=>]*[ -/]*[@-~]|\][^\u0007\u001b]*(?:\u0007|\u001b\\)|[()][0-9A-B]|[=>78MDEHc])/g;
