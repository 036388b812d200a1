import { lookup } from "node:dns";
import { BlockList, isIP, isIPv6, type LookupFunction } from "node:net";

const PRIVATE = new BlockList();
for (const [network, prefix] of [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["100.64.0.0", 10],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.168.0.0", 16],
] as const)
  PRIVATE.addSubnet(network, prefix, "ipv4");
for (const [network, prefix] of [
  ["::", 127],
  ["fc00::", 7],
  ["fe80::", 10],
] as const)
  PRIVATE.addSubnet(network, prefix, "ipv6");

export const isPrivateAddress = (address: string) =>
  PRIVATE.check(address, isIPv6(address) ? "ipv6" : "ipv4");

/** By its name alone: a machine that stands where this one does. */
export function isPrivateHost(url: string): boolean {
  const name = bareHost(url);
  if (isIP(name)) return isPrivateAddress(name);
  return name === "localhost" || /\.(localhost|local|lan|internal)$/.test(name) || !name.includes(".");
}

/**
 * For a backend that serves others: a provider's address must not lead into the network around it. The name is
 * judged at the moment of connecting, by what it stands for then.
 */
export const lookupPublic: LookupFunction = (hostname, options, done) =>
  lookup(hostname, { ...options, all: true }, (error, found) => {
    if (error) return done(error, "", 0);
    const [first] = found;
    if (!first || found.some(({ address }) => isPrivateAddress(address)))
      return done(new Error(`${hostname} lies in a private network.`), "", 0);
    if (options.all) done(null, found);
    else done(null, first.address, first.family);
  });

export function requirePublicLiteral(url: string): void {
  const name = bareHost(url);
  // no name is looked up for these
  if (isIP(name) && isPrivateAddress(name)) throw new Error(`${name} lies in a private network.`);
}

const bareHost = (url: string) => new URL(url).hostname.replace(/^\[|\]$/g, "");
