/** The last two folders, which tell people where they are: "~/code/shop", or "…/code/shop" outside their home. */
export function shortenCwd(path: string): string {
  const parts = path.replace(/[\\/]+$/, "").split(/[\\/]/);
  if (parts.length <= 2) return path;
  const end = parts.slice(-2).join("/");
  const home = /^(\/home\/[^/]+|\/Users\/[^/]+|\/root|[A-Z]:[\\/]Users[\\/][^\\/]+)([\\/]|$)/i.exec(path);
  const below = home ? path.slice(home[0].length).split(/[\\/]/).filter(Boolean) : undefined;
  if (!below) return parts.length === 3 && parts[0] === "" ? path : `…/${end}`;
  return below.length <= 2 ? ["~", ...below].join("/") : `…/${end}`;
}
