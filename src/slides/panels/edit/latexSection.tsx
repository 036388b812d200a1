/*
 * Lets a person write a formula, draws it as SVG and stores text and drawing in one update. Typing
 * changes only a local draft; the button or Ctrl/Cmd+Enter runs `apply`, which renders the draft
 * and hands the result to `onUpdate`. Colour and stroke go another way: `redraw` changes the
 * drawing that is already there, or one built again from path and view box, without rendering the
 * formula anew.
 */
import { type KeyboardEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { isLatexFallbackSvg, LONGEST_LATEX } from "#protocol/slides/formulas.ts";
import type { SlideElementUpdate, SlideLatexElement } from "#protocol/slides/model.ts";
import { Button } from "#src/ui/button.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { Textarea } from "#src/ui/input.tsx";
import { buildLatexSvgFromPath, setLatexSvgStroke, setSvgColor } from "../../elements/formulas/latexSvg.ts";
import { renderLatexToSvg } from "../../elements/formulas/renderLatex.ts";
import { ColorSetting, NumberSetting, SettingSection } from "./settings.tsx";

export interface LatexSectionProps {
  element: SlideLatexElement;
  /** Changes the formula by its id, since the person may have selected something else until it is drawn. */
  onUpdate: (elementId: string, update: SlideElementUpdate) => void;
}

/**
 * Colour of a formula that has none of its own, both in the colour field and when a drawing is
 * built from its path.
 */
const INK = "#111827";

/** What a formula says, and how it looks. Its drawing is stored with it. */
export function LatexSection({ element, onUpdate }: LatexSectionProps) {
  const { t } = useTranslation("kivslide");
  const { id, latex, color = INK, strokeWidth = 0 } = element;
  // `of` is the formula the draft was begun from. When the stored one differs from it, text and
  // error of the draft no longer count, so no effect is needed to reset them: after "x^2" is
  // applied over "x", `of` is still "x" and the field shows the stored "x^2".
  const [draft, setDraft] = useState({ of: latex, text: latex, error: "" });
  const [isBusy, setBusy] = useState(false);
  // somebody else may change it meanwhile
  const { text, error } = draft.of === latex ? draft : { text: latex, error: "" };
  // Without a failure given it clears the error, so the message goes away with the next key typed.
  const write = (next: string, failure = "") => setDraft({ of: latex, text: next, error: failure });

  const apply = async () => {
    const formula = text.trim();
    // Blank text is never rendered; it gives a message, and the stored formula stays as it was.
    if (!formula) return write(text, t("property.style.latex.errorEmpty", "请输入公式内容"));
    setBusy(true);
    write(text);
    try {
      // The renderer gets the colour only; the stroke is put on its SVG afterwards. If it throws,
      // `onUpdate` is not reached and the element keeps its former drawing.
      const { svg, path, viewBox } = await renderLatexToSvg(formula, { color });
      onUpdate(id, {
        latex: formula,
        svg: setLatexSvgStroke(svg, strokeWidth),
        path,
        viewBox,
        fixedRatio: true,
        ...WITHOUT_PICTURE,
      });
    } catch (failure) {
      const reason = failure instanceof Error ? failure.message : "";
      write(text, reason || t("property.style.latex.errorRenderFailed", "公式渲染失败，请检查语法"));
    }
    // Reached after success and failure alike, since the catch throws nothing on. The return for
    // blank text comes before the busy state is set.
    return setBusy(false);
  };
  const applyByKey = (event: KeyboardEvent) => {
    // Enter alone is left to the text area, where it starts a new line.
    if (typedKey(event) !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    void apply();
  };
  // Takes only what changed and fills in the rest, since the SVG needs both values. A new colour
  // at stroke 0.4 is drawn with 0.4, while the update carries the colour alone. With no drawing to
  // change, `svg` is left out and just the look is stored.
  const redraw = (look: { color?: string; strokeWidth?: number }) => {
    const drawing = drawingOf(element);
    const next = { color, strokeWidth, ...look };
    onUpdate(id, {
      ...look,
      ...(drawing && { svg: setLatexSvgStroke(setSvgColor(drawing, next.color), next.strokeWidth) }),
      ...WITHOUT_PICTURE,
    });
  };

  return (
    <SettingSection title={t("insert.latex.title", "公式")}>
      <Textarea
        value={text}
        maxLength={LONGEST_LATEX}
        spellCheck={false}
        invalid={error !== ""}
        aria-label={t("insert.latex.title", "公式")}
        placeholder={t("property.style.latex.placeholder", "输入 LaTeX")}
        className="min-h-16 font-mono text-sm"
        onChange={({ target }) => write(target.value)}
        onKeyDown={applyByKey}
      />
      {error && (
        <p role="alert" className="text-sm text-danger">
          {error}
        </p>
      )}
      <div className="flex items-center gap-2">
        <Button loading={isBusy} onClick={() => void apply()}>
          {isBusy ? t("property.style.latex.rendering", "渲染中…") : t("property.apply", "应用")}
        </Button>
        <span className="min-w-0 flex-1 text-xs text-faint">
          {t("property.style.latex.hintApply", "也可按 Ctrl/Cmd+Enter 应用")}
        </span>
      </div>
      <ColorSetting
        label={t("property.color", "颜色")}
        color={color}
        onChange={(next) => redraw({ color: next })}
      />
      <NumberSetting
        label={t("property.style.latex.stroke", "线条粗细")}
        value={strokeWidth}
        min={0}
        max={8}
        step={0.2}
        onChange={(width) => redraw({ strokeWidth: width })}
      />
    </SettingSection>
  );
}

/** The picture that came with a formula shows how it was; whoever needs one makes it of the drawing. */
const WITHOUT_PICTURE: SlideElementUpdate = { rasterSrc: undefined };

/**
 * Prefers the stored SVG unless it is the fallback, then builds one from path and view box, and
 * gives undefined if either of these is missing.
 */
function drawingOf({ svg, path, viewBox, color, strokeWidth }: SlideLatexElement): string | undefined {
  if (svg && !isLatexFallbackSvg(svg)) return svg;
  return path && viewBox ? buildLatexSvgFromPath(path, viewBox, color || INK, strokeWidth) : undefined;
}
