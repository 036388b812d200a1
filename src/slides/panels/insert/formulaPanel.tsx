/*
 * Takes a LaTeX formula and a colour, draws a preview, and hands both to onInsert. Each change
 * goes into the state and into a map by deck, from which the panel starts when it is mounted
 * again. The preview follows after a pause and reports its failure inside the picture box, while
 * errors from submitting appear below it. Inserting leaves the formula in the field.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { LONGEST_LATEX } from "#protocol/slides/formulas.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ColorPicker } from "#src/ui/colorPicker.tsx";
import { Textarea } from "#src/ui/input.tsx";
import type { Deck } from "../../store/deck.ts";
import { useDeck } from "../../store/deckScope.tsx";
import { svgAddress } from "../../elements/formulas/latexSvg.ts";
import { renderLatexToSvg } from "../../elements/formulas/renderLatex.ts";

interface Formula {
  latex: string;
  color: string;
}

export interface FormulaPanelProps {
  /** Inserts the formula. The panel waits for it, and says why it failed. */
  onInsert: (formula: Formula) => Promise<void>;
}

/** What somebody has begun in each deck, for when they come back from another panel. */
const begun = new WeakMap<Deck, Formula>();

/** The colour of new formulas until the person chooses another one. */
export const FORMULA_COLOR = "#111827";
/**
 * With less than this between the keys, typing x, x^ and x^2 draws the last one alone.
 */
const PREVIEW_AFTER_MS = 300;
const PRESETS = {
  quadratic: String.raw`x=\frac{-b\pm\sqrt{b^2-4ac}}{2a}`,
  gaussian: String.raw`f(x)=\frac{1}{\sigma\sqrt{2\pi}}e^{-\frac{(x-\mu)^2}{2\sigma^2}}`,
  euler: String.raw`e^{i\pi}+1=0`,
} as const;

/** Writes a formula and shows how it will look. */
export function FormulaPanel({ onInsert }: FormulaPanelProps) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  // The function runs on mounting alone. Drafts are kept by deck, so each deck gets its own back,
  // and one without a draft starts with the first preset.
  const [{ latex, color }, setFormula] = useState<Formula>(
    () => begun.get(deck) ?? { latex: PRESETS.quadratic, color: FORMULA_COLOR },
  );
  const [error, setError] = useState("");
  const [isBusy, setBusy] = useState(false);
  const preview = usePreview(latex, color);

  const change = (changes: Partial<Formula>) => {
    const formula = { latex, color, ...changes };
    // Kept on each change, so the draft is there however the panel is left.
    begun.set(deck, formula);
    setFormula(formula);
  };
  // Presets come through here as well as typing. New text clears the last error; a new colour
  // leaves it standing.
  const write = (text: string) => {
    change({ latex: text });
    setError("");
  };
  const submit = async () => {
    // Trimmed for the insert alone: the field keeps what was typed, and nothing but blanks counts
    // as empty.
    const formula = latex.trim();
    if (!formula) return setError(t("insert.latex.errors.empty", "请输入公式内容"));
    setBusy(true);
    setError("");
    try {
      await onInsert({ latex: formula, color });
    } catch (failure) {
      // A failure's own message is shown as it is. An empty one, or something thrown that is no
      // Error, gives the general phrase.
      const reason = failure instanceof Error ? failure.message : "";
      setError(reason || t("insert.latex.errors.renderFailed", "公式渲染失败，请检查语法"));
    }
    // Reached after success and failure alike, since the catch doesn't throw again; otherwise the
    // button would go on loading.
    return setBusy(false);
  };

  return (
    <div className="flex flex-col gap-2 px-3 pb-3">
      {/* formulas are drawn for the white of a page */}
      <div className="flex h-18 items-center justify-center rounded-control border border-line bg-white p-2">
        {preview ? (
          <img src={preview} alt={latex} className="size-full object-contain" />
        ) : (
          preview === null && (
            <span className="text-sm text-[#666]">
              {t("insert.latex.previewUnavailable", "公式预览不可用")}
            </span>
          )
        )}
      </div>
      {error && (
        <p role="alert" className="text-sm text-danger">
          {error}
        </p>
      )}
      <Textarea
        value={latex}
        maxLength={LONGEST_LATEX}
        spellCheck={false}
        aria-label={t("insert.latex.title", "公式")}
        placeholder={t("insert.latex.placeholder")}
        className="font-mono text-sm"
        onChange={(event) => write(event.target.value)}
      />
      {latex.length > LONGEST_LATEX * 0.8 && (
        <p className={cx("text-right text-xs text-faint", latex.length >= LONGEST_LATEX && "text-danger")}>
          {latex.length} / {LONGEST_LATEX}
        </p>
      )}
      <div className="flex flex-wrap gap-1">
        {Object.entries(PRESETS).map(([name, formula]) => (
          <Button key={name} size="small" variant="quiet" onClick={() => write(formula)}>
            {t(`insert.latex.presets.${name as keyof typeof PRESETS}`)}
          </Button>
        ))}
      </div>
      <div className="flex items-center gap-2">
        <span className="text-muted">{t("insert.latex.color", "颜色")}</span>
        <ColorPicker
          small
          color={color}
          aria-label={t("insert.latex.color", "颜色")}
          onChange={(next) => change({ color: next })}
        />
        <span className="flex-1" />
        <Button loading={isBusy} onClick={() => void submit()}>
          {isBusy ? t("insert.latex.processing", "处理中…") : t("insert.latex.submit", "插入公式")}
        </Button>
      </div>
    </div>
  );
}

/** The address of a picture; null for what can't be drawn, undefined until it is known. */
function usePreview(latex: string, color: string): string | null | undefined {
  // Undefined until the first drawing ends, which leaves the box blank. Later the last picture
  // stays while the next one is awaited, as the effect doesn't reset it.
  const [preview, setPreview] = useState<string | null>();
  useEffect(() => {
    let isAsked = true;
    const show = (next: string | null) => isAsked && setPreview(next);
    const waiting = setTimeout(
      () =>
        renderLatexToSvg(latex, { color }).then(
          ({ svg }) => show(svgAddress(svg)),
          () => show(null),
        ),
      PREVIEW_AFTER_MS,
    );
    // Runs before the next effect and on unmounting. Clearing the timer stops a drawing that
    // hasn't begun; isAsked silences one under way, which could otherwise end late and replace a
    // newer picture.
    return () => {
      isAsked = false;
      clearTimeout(waiting);
    };
  }, [latex, color]);
  return preview;
}
