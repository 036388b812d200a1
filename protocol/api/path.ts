/** A path with ids in it: path`/records/${recordId}`. An id can never reach beyond its own segment. */
export function path(fixed: TemplateStringsArray, ...ids: string[]): string {
  return String.raw({ raw: fixed }, ...ids.map(segment));
}

/** Whoever reads an address takes dots for the way up, also encoded ones: encoded twice they are a name like any other. */
const segment = (id: string): string =>
  id === "." || id === ".." ? id.replaceAll(".", "%252E") : encodeURIComponent(id);

declare const use: unique symbol;

/**
 * A path that also says, to the compiler alone, by which method it is asked, what it answers and what it takes: a
 * GET its query, any other its body. At run time it is the text.
 */
export type Endpoint<Method extends string, Answer, Input> = string & {
  readonly [use]: { method: Method; answer: Answer; input: Input };
};

/** get<DeviceList, { organization_id?: string }>`/devices` */
export const get = endpoint<"GET">();
/** post<LoginResult, LoginRequest>`/auth/login`; without types it takes nothing and answers nothing. */
export const post = endpoint<"POST">();
export const put = endpoint<"PUT">();
export const patch = endpoint<"PATCH">();
export const remove = endpoint<"DELETE">();

function endpoint<Method extends string>() {
  return <Answer = null, Input = undefined>(fixed: TemplateStringsArray, ...ids: string[]) =>
    path(fixed, ...ids) as Endpoint<Method, Answer, Input>;
}

export type Query = Readonly<Record<string, string | number | boolean | null | undefined>>;

/** Adds the parameters that are given to an address; an endpoint stays one. */
export function withQuery<Address extends string>(address: Address, parameters: Query): Address {
  const given = Object.entries(parameters).filter(([, value]) => value != null && value !== "");
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)]));
  return (given.length > 0 ? `${address}?${query}` : address) as Address;
}
