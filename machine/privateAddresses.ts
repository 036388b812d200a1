import { networkInterfaces } from "node:os";

/** What lies in no public internet: this machine, the networks around it, and what isn't given to anybody. */
const NETWORKS = [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["100.64.0.0", 10],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.0.0.0", 24],
  ["192.168.0.0", 16],
  ["198.18.0.0", 15],
  ["224.0.0.0", 3],
  ["::", 96],
  ["64:ff9b:1::", 48],
  ["fc00::", 7],
  ["fe80::", 9],
  ["ff00::", 8],
] as const;

/** What stands in front of an IPv4 address that is meant by one of IPv6, and how many bytes that takes. */
const CARRIERS = [
  ["::ffff:0:0", 12],
  ["::ffff:0:0:0", 12],
  ["64:ff9b::", 12],
  ["2002::", 2],
] as const;

/**
 * Whether an address belongs to a private network, also an IPv4 address within one of IPv6. What is no address counts
 * as private.
 */
export function isPrivateAddress(address: string): boolean {
  const bytes = bytesOf(address);
  if (!bytes) return true;
  const carrier = CARRIERS.find(([prefix, length]) => startsWith(bytes, prefix, length * 8));
  if (carrier) return isPrivateAddress(bytes.slice(carrier[1], carrier[1] + 4).join("."));
  return NETWORKS.some(([network, bits]) => startsWith(bytes, network, bits)) || isNearby(bytes);
}

/**
 * Whether an address lies beside this computer: where every device has one of the public internet, as by IPv6, its
 * neighbours have it too.
 */
const isNearby = (bytes: readonly number[]): boolean =>
  Object.values(networkInterfaces())
    .flatMap((addresses = []) => addresses)
    .some(({ cidr }) => {
      const [network = "", bits = ""] = cidr?.split("/") ?? [];
      // a tunnel may claim half of the internet, and is one address here
      return network !== "" && startsWith(bytes, network, Number(bits) < 16 ? 128 : Number(bits));
    });

/** Whether an address names, by its name alone, a machine that stands where this one does. */
export function isPrivateHost(url: string): boolean {
  const name = bareHost(url).replace(/\.$/, "");
  if (bytesOf(name)) return isPrivateAddress(name);
  return /(^|\.)localhost$|\.(local|lan|internal)$/.test(name) || !name.includes(".");
}

/** A host without the brackets of IPv6. */
export const bareHost = (url: string): string => new URL(url).hostname.replace(/^\[|\]$/g, "");

function startsWith(bytes: readonly number[], network: string, bits: number): boolean {
  const wanted = bytesOf(network)!;
  if (wanted.length !== bytes.length) return false;
  const written = (all: readonly number[]) => all.map((byte) => byte.toString(2).padStart(8, "0")).join("");
  return written(bytes).startsWith(written(wanted).slice(0, bits));
}

/** The four or sixteen bytes of an address; nothing for a name. */
function bytesOf(address: string): number[] | undefined {
  if (/^\d+(\.\d+){3}$/.test(address)) return address.split(".").map(Number);
  // URL writes all ways to say the same address as one
  const plain = address.includes(":") && URL.parse(`http://[${address.replace(/%.*/, "")}]`)?.hostname;
  if (!plain) return undefined;
  const [before = [], after = []] = plain
    .slice(1, -1)
    .split("::")
    .map((part) => part.split(":").filter(Boolean));
  const gap = Array.from({ length: 8 - before.length - after.length }, () => "0");
  return [...before, ...gap, ...after].flatMap((group) => {
    const value = parseInt(group, 16);
    return [value >> 8, value & 255];
  });
}
