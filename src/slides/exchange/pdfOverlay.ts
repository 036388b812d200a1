/*
 * Builds a layer with a card that shows how far an export has come, and hands back the functions
 * that change it. Nothing is put into the page here; the caller adds root and removes it. The
 * functions share the title, the bar, the status line and one running animation, which wait starts
 * and which update and showError stop before they set the bar themselves.
 */
import i18n from "#src/services/i18n.ts";

export interface PdfExportProgressOverlay {
  /** The element to be put into the page, and taken out at the end. */
  root: HTMLElement;
  update(done: number, total: number): void;
  /** Shows that the export goes on, while nobody can say how far it is: the bar only moves. */
  wait(about: string): void;
  showError(message: string): void;
}

const DANGER = "#e53e3e";

/** Lies over the whole window, so that nobody changes the deck while it is printed. */
export function createPdfExportProgressOverlay(): PdfExportProgressOverlay {
  const root = part("div", {
    position: "fixed",
    inset: "0",
    zIndex: "10000",
    display: "grid",
    placeItems: "center",
    background: "rgb(0 0 0 / 0.35)",
  });
  const card = part("div", {
    width: "320px",
    padding: "24px",
    boxSizing: "border-box",
    borderRadius: "12px",
    background: "#ffffff",
    color: "#28241f",
    fontSize: "14px",
    boxShadow: "0 12px 32px rgb(0 0 0 / 0.2)",
  });
  const title = part("div", { fontWeight: "600" });
  const track = part("div", {
    height: "4px",
    margin: "16px 0 8px",
    borderRadius: "2px",
    overflow: "hidden",
    background: "rgb(0 0 0 / 0.1)",
  });
  const bar = part("div", { width: "0%", height: "100%", background: "#d9822b", transition: "width 0.3s" });
  const status = part("div", { fontSize: "13px", fontVariantNumeric: "tabular-nums" });
  title.textContent = i18n.t("kivslide:export.pdfRunning", "正在导出 PDF…");
  status.textContent = "0%";
  // Lets screen readers announce each new text without moving the focus.
  status.setAttribute("role", "status");
  track.append(bar);
  card.append(title, track, status);
  root.append(card);

  // The animation of wait has no end, so it has to be kept to be cancelled.
  let moving: Animation | undefined;
  return {
    root,
    wait(about) {
      status.textContent = about;
      // For people who want less motion, a full bar fades in and out instead of sliding.
      const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
      // Shifts count in the bar's own width: at 30% of the track, 340% is 102% of it, so the bar
      // leaves on the right before it starts again.
      bar.style.width = isCalm ? "100%" : "30%";
      moving = bar.animate(
        isCalm ? { opacity: [0.3, 1, 0.3] } : { transform: ["translateX(-100%)", "translateX(340%)"] },
        { duration: 1800, iterations: Infinity, easing: "ease-in-out" },
      );
    },
    update(done, total) {
      moving?.cancel();
      // Nothing to do would divide by zero, so it shows 0%. Otherwise 3 of 7 gives 43%.
      const percent = total === 0 ? 0 : Math.round((done / total) * 100);
      bar.style.width = `${percent}%`;
      status.textContent = `${done} / ${total} (${percent}%)`;
      if (done === total) title.textContent = i18n.t("kivslide:export.pdfDone", "导出完成，正在下载…");
    },
    showError(message) {
      // Otherwise the red bar would go on sliding or fading.
      moving?.cancel();
      title.textContent = i18n.t("kivslide:export.failed");
      for (const { style } of [title, status]) style.color = DANGER;
      Object.assign(bar.style, { width: "100%", background: DANGER });
      status.textContent = message;
    },
  };
}

function part(tag: string, style: Partial<CSSStyleDeclaration>): HTMLElement {
  const element = document.createElement(tag);
  Object.assign(element.style, style);
  return element;
}
