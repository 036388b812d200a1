/** Addresses from answers and other people open only as web pages and Norvane's own resources. */
export const isOpenable = (address: string): boolean =>
  URL.canParse(address) && ["http:", "https:", "norvane:"].includes(new URL(address).protocol);
