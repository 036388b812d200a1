import dns from "node:dns";

const NAME = "models.example";

/** The address of a server on this machine, as if it were one on the web: what runs at home costs nobody anything. */
export const asOnTheWeb = (url: string) => url.replace("127.0.0.1", NAME);

/** Has an address of the web lead here: until this is called, nobody finds it. Answers the function that ends it. */
export function answerForTheWeb(): () => void {
  const { lookup } = dns;
  const ask = lookup as (...given: unknown[]) => void;
  const here = (name: string, ...rest: unknown[]) => ask(name === NAME ? "127.0.0.1" : name, ...rest);
  dns.lookup = here as typeof lookup;
  return () => void (dns.lookup = lookup);
}
