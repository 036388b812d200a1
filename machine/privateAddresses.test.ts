import { networkInterfaces } from "node:os";
import { expect, it } from "vitest";
import { isPrivateAddress, isPrivateHost } from "./privateAddresses.ts";

it.each([
  ["127.0.0.1", true],
  ["0.0.0.1", true],
  ["10.1.2.3", true],
  ["100.64.0.1", true],
  ["100.128.0.1", false],
  ["169.254.169.254", true],
  ["172.15.0.1", false],
  ["172.31.255.255", true],
  ["192.168.1.1", true],
  ["224.0.0.251", true],
  ["255.255.255.255", true],
  ["8.8.8.8", false],
  ["::", true],
  ["::1", true],
  ["::7f00:1", true],
  ["::ffff:127.0.0.1", true],
  ["::ffff:a00:1", true],
  ["::ffff:8.8.8.8", false],
  ["0:0:0:0:0:FFFF:7F00:0001", true],
  ["64:ff9b::192.168.1.1", true],
  ["64:ff9b::8.8.8.8", false],
  ["2002:7f00:1::", true],
  ["fd12:3456::1", true],
  ["fe80::1%eth0", true],
  ["ff02::1", true],
  ["2606:4700::1111", false],
  ["no address", true],
])("%s is private: %s", (address, expected) => expect(isPrivateAddress(address)).toBe(expected));

it.each([
  ["http://localhost./", true],
  ["http://app.localhost:3000/", true],
  ["http://printer/", true],
  ["http://nas.local/", true],
  ["http://2130706433/", true],
  ["http://0x7f.1/", true],
  ["http://[::ffff:7f00:1]/", true],
  ["https://example.com/", false],
  ["https://localhost.example.com/", false],
])("%s stands nearby: %s", (url, expected) => expect(isPrivateHost(url)).toBe(expected));

it("takes this computer's own addresses for private, whatever they look like", () => {
  const own = Object.values(networkInterfaces()).flatMap((all = []) => all.map(({ address }) => address));
  expect(own.filter((address) => !isPrivateAddress(address))).toEqual([]);
});
