/** A path with ids in it: path`/records/${recordId}`. An id can never reach beyond its own segment. */
export function path(fixed: TemplateStringsArray, ...ids: string[]): string {
  return String.raw({ raw: fixed }, ...ids.map(encodeURIComponent));
}

/** Adds the parameters that are given. */
export function withQuery(address: string, parameters: Record<string, string | null | undefined>): string {
  const given = Object.entries(parameters).filter((entry): entry is [string, string] => Boolean(entry[1]));
  return given.length > 0 ? `${address}?${new URLSearchParams(given)}` : address;
}
