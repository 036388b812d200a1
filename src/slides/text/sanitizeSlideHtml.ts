import {
  cleanSlideStyle,
  SLIDE_LINK_TARGETS,
  SLIDE_TEXT_ATTRIBUTES,
  SLIDE_TEXT_TAGS,
} from "#protocol/slides/text.ts";

/** What a text may hold, of any HTML. Of tags that it may not, the words stay, but for those that nobody sees. */
export function sanitizeSlideHtml(html: string): string {
  // a document of its own loads nothing and runs nothing
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const hidden of body.querySelectorAll("script, style, template, noscript, title, textarea, iframe"))
    hidden.remove();
  clean(body);
  return body.innerHTML;
}

function clean(parent: Element): void {
  for (const node of Array.from(parent.childNodes)) {
    if (node.nodeType === Node.TEXT_NODE) continue;
    if (!(node instanceof Element)) {
      node.remove();
      continue;
    }
    clean(node);
    const own = Object.hasOwn(SLIDE_TEXT_TAGS, node.localName) && SLIDE_TEXT_TAGS[node.localName];
    if (!own || node.namespaceURI !== "http://www.w3.org/1999/xhtml") node.replaceWith(...node.childNodes);
    else cleanAttributes(node, own);
  }
}

function cleanAttributes(element: Element, own: readonly string[]): void {
  // nobody is asked for anything by a text
  if (element.localName === "input") element.setAttribute("type", "checkbox");
  for (const { name, value } of Array.from(element.attributes)) {
    const isAllowed = own.includes(name) || SLIDE_TEXT_ATTRIBUTES.includes(name);
    if (!isAllowed || (name === "href" && !SLIDE_LINK_TARGETS.test(value.trim())))
      element.removeAttribute(name);
    if (name !== "style") continue;
    const style = cleanSlideStyle(value);
    if (!style) element.removeAttribute(name);
    else if (style !== value) element.setAttribute(name, style);
  }
}
