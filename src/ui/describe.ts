/** Tells screen readers of an element that isn't drawn here, until the function it returns is called. */
export function describe(element: HTMLElement, attributes: Readonly<Record<string, string>>): () => void {
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
  return () => {
    for (const name of Object.keys(attributes)) element.removeAttribute(name);
  };
}
