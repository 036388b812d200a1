import type { ResourcePointer } from "./resourcePointer.ts";

type FindResource = (address: URL) => Pick<ResourcePointer, "type" | "id"> | undefined;

const finders: FindResource[] = [];

/** Registers pages of the backend for everybody that are more in a window, where the person is signed in. */
export const registerOwnAddress = (find: FindResource): void => void finders.push(find);

export function resourceAtAddress(address: string): ReturnType<FindResource> {
  const url = URL.parse(address);
  return url ? finders.map((find) => find(url)).find(Boolean) : undefined;
}
