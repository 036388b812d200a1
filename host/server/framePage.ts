import { FRAME_READY, FRAME_SCRIPT, type FrameKind } from "#protocol/host/content.ts";

/** Frames reach each other: only the page around this one says what it shows. */
export const framePage = (kind: FrameKind) =>
  kind === "docx"
    ? `<!doctype html><meta charset="utf-8"><script src="/${FRAME_SCRIPT}" defer></script>`
    : `<!doctype html><meta charset="utf-8"><script>
addEventListener("message", function take({ source, data }) {
  if (source !== parent || typeof data?.html !== "string") return;
  removeEventListener("message", take);
  document.open();
  ${kind === "web" ? ASK_PERSON : ""}
  ${HOLD_LINKS}
  ${HAND_ON_KEYS}
  document.write(data.html);
  document.close();
});
parent.postMessage(${JSON.stringify(FRAME_READY)}, "*");
</script>`;

/** Asks the person about what the policy keeps out, which they may let in, and has links open in their own browser. */
const ASK_PERSON = `addEventListener("securitypolicyviolation", ({ blockedURI, effectiveDirective }) => {
    if (!/^(img|media|frame)-src$/.test(effectiveDirective) || !blockedURI.startsWith("https:")) return;
    parent.postMessage({ "norvane:refused": new URL(blockedURI).origin }, "*");
  });
  window.open = (address) => {
    parent.postMessage({ "norvane:open": String(address) }, "*");
    return null;
  };`;

/** A link would lead the frame away, to an empty page. */
const HOLD_LINKS = `addEventListener("click", (event) => {
    const link = event.composedPath().find(({ localName }) => localName === "a" || localName === "area");
    // those of a drawing have another form
    const address = link?.href?.baseVal ?? link?.href;
    if (event.defaultPrevented || !address || (link.getAttribute("href") ?? address).startsWith("#")) return;
    event.preventDefault();
    open(address);
  });`;

/** The window's own keys: the browser would else close the whole window in place of a tab, or open another one. */
export const HAND_ON_KEYS = `addEventListener("keydown", (event) => {
    const { key, code, ctrlKey, metaKey, altKey, shiftKey, isTrusted, defaultPrevented } = event;
    const isOfWindow =
      key === "F6" || ((ctrlKey || metaKey) && !altKey && /^([knrtw1-9]|Tab|Page(Up|Down))$/i.test(key));
    if (!isTrusted || defaultPrevented || !isOfWindow) return;
    event.preventDefault();
    parent.postMessage({ "norvane:keys": { key, code, ctrlKey, metaKey, shiftKey } }, "*");
  });`;
