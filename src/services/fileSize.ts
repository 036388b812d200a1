import { getCurrentLanguage } from "./i18n.ts";

const UNITS = ["byte", "kilobyte", "megabyte", "gigabyte", "terabyte"];

/** A file's size as "3.4 MB", in the conventions of the interface's language. */
export function formatFileSize(bytes: number): string {
  const size = Math.max(0, Number.isFinite(bytes) ? bytes : 0);
  const step = Math.min(Math.floor(Math.log2(Math.max(size, 1)) / 10), UNITS.length - 1);
  const value = size / 1024 ** step;
  const text = new Intl.NumberFormat(getCurrentLanguage(), {
    style: "unit",
    unit: UNITS[step],
    unitDisplay: step === 0 ? "narrow" : "short",
    maximumFractionDigits: step > 0 && value < 100 ? 1 : 0,
  }).format(value);
  // "0B" reads like a word, and "750 byte" stands in no Chinese or Korean text
  return text.replace("byte", "B").replace(/(\d)(\p{L})/u, "$1\u00a0$2");
}
