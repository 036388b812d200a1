/**
 * Opens the speaker's window; to be called by a press, else browsers open none. It stays on the speaker's own screen.
 */
export function openSpeakerWindow(): Window | undefined {
  const opened = window.open("", "norvane-speaker", "popup,width=1000,height=680");
  // without a doctype, browsers would draw tables and lines as they did long ago
  opened?.document.write("<!doctype html><title></title><body></body>");
  opened?.document.close();
  return opened ?? undefined;
}

/** Has the speaker's window look as this one does, also when more styles load. The function it returns ends that. */
export function dressWindow(view: Window): () => void {
  const { head, documentElement: root } = view.document;
  const copyStyles = () => {
    const styles = document.head.querySelectorAll("style, link[rel=stylesheet]");
    head.replaceChildren(...Array.from(styles, (each) => view.document.importNode(each, true)));
    view.document.title = document.title;
  };
  for (const { name, value } of document.documentElement.attributes) root.setAttribute(name, value);
  copyStyles();
  const observer = new MutationObserver(copyStyles);
  observer.observe(document.head, { childList: true, subtree: true, characterData: true });
  return () => observer.disconnect();
}
