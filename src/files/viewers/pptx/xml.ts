/** Whatever prefix a program gives them. */
export const all = (element: Element | Document | undefined, name: string): Element[] =>
  element ? [...element.getElementsByTagNameNS("*", name)] : [];

/** A child, or by "a/b" one further below. */
export function child(element: Element | undefined, path: string): Element | undefined {
  let found = element;
  for (const name of path.split("/"))
    found = found && [...found.children].find((each) => each.localName === name);
  return found;
}

export const children = (element: Element | undefined, name?: string): Element[] =>
  [...(element?.children ?? [])].filter(({ localName }) => !name || localName === name);

/** Undefined where it is missing or no number. */
export function numberOf(element: Element | undefined, name: string): number | undefined {
  const value = Number.parseFloat(element?.getAttribute(name) ?? "");
  return Number.isFinite(value) ? value : undefined;
}

export const parseXml = (text: string): Element =>
  new DOMParser().parseFromString(text, "application/xml").documentElement;
