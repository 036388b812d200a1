/** Addresses from answers and other people open only as web pages and Norvane's own resources. */
export const isOpenable = (address: string): boolean =>
  URL.canParse(address) && ["http:", "https:", "norvane:"].includes(new URL(address).protocol);

/** "example.com/prices" of the whole address, for reading. */
export function shownAddress(address: string): string {
  if (!URL.canParse(address)) return address;
  const { host, pathname } = new URL(address);
  return host ? host.replace(/^www\./, "") + pathname.replace(/\/$/, "") : address;
}
