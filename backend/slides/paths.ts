/** Each of these addresses counts without its last slash, too. */
export const withSlash = (path: string): string[] => [path, path.replace(/\/$/, "")];
