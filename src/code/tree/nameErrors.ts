/** Characters that no file of any system may hold, and the sign that parts folders on one of them. */
// oxlint-disable-next-line no-control-regex -- a name with a line break hides its end
const NEVER = /[/\\\0-\x1f]/;
const NOT_ON_WINDOWS = /[<>:"|?*]|[. ]$|^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i;

export type NameError = "required" | "invalid" | "taken";

/** Why a name can't be given in a folder; nothing for one that can. */
export function nameError(name: string, directory: string, taken: readonly string[]): NameError | undefined {
  if (!name) return "required";
  const isOnWindows = /^(?:[a-z]:|\/\/)/i.test(directory);
  if (name === "." || name === ".." || NEVER.test(name) || (isOnWindows && NOT_ON_WINDOWS.test(name)))
    return "invalid";
  return taken.includes(name) ? "taken" : undefined;
}
