export interface InlineStyleRule {
  /** What a text must hold to be read: without it there is nothing to remove. */
  quickPattern: RegExp;
  styleProps: readonly string[];
  /** Attributes that say the same as the style. */
  attrs?: readonly string[];
}

/** Words lose what they say of their own look, so that they follow what is chosen for all of them. */
export function stripInlineStyles(
  html: string,
  { quickPattern, styleProps, attrs = [] }: InlineStyleRule,
): string {
  if (!quickPattern.test(html)) return html;
  const names = new Set(styleProps.map((name) => name.trim().toLowerCase()));
  // a document of its own loads and runs nothing
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const element of body.querySelectorAll("*")) {
    for (const name of attrs) element.removeAttribute(name);
    const style = element.getAttribute("style");
    if (style === null) continue;
    const kept = declarationsOf(style).filter((each) => !names.has(each.split(":")[0]!.trim().toLowerCase()));
    if (kept.length > 0) element.setAttribute("style", kept.join("; "));
    else element.removeAttribute("style");
  }
  return body.innerHTML;
}

const declarationsOf = (style: string) =>
  style
    .split(";")
    .map((declaration) => declaration.trim())
    .filter(Boolean);
