import { isRecord } from "../values.ts";
import type { Presentation, SlidePage } from "./model.ts";

/** What was saved last. */
export interface SlideSaveBaseline {
  pageOrder: string[];
  pageFingerprints: Record<string, string>;
  themeFingerprint: string;
  pages: readonly SlidePage[];
}

export interface SlideSaveDiff {
  /** The pages that have changed, in the order of the deck, new ones among them. */
  changedPageIds: string[];
  deletedPageIds: string[];
  pageOrderChanged: boolean;
  hasPagePayload: boolean;
  hasAnyPageChange: boolean;
  themeChanged: boolean;
  /** Counts once this is saved. */
  nextBaseline: SlideSaveBaseline;
}

export const buildSlideSaveBaseline = ({ pages, theme }: Presentation): SlideSaveBaseline => ({
  pageOrder: pages.map(({ id }) => id),
  pageFingerprints: Object.fromEntries(pages.map((page) => [page.id, fingerprintOf(page)])),
  themeFingerprint: fingerprintOf(theme),
  pages,
});

export function computeSlideSaveDiff(
  presentation: Presentation,
  baseline?: SlideSaveBaseline | null,
): SlideSaveDiff {
  const nextBaseline = buildSlideSaveBaseline(presentation);
  const { pageOrder, pageFingerprints, themeFingerprint } = nextBaseline;
  const changedPageIds = pageOrder.filter((id) => baseline?.pageFingerprints[id] !== pageFingerprints[id]);
  const deletedPageIds = baseline?.pageOrder.filter((id) => !Object.hasOwn(pageFingerprints, id)) ?? [];
  const before = baseline?.pageOrder ?? [];
  const pageOrderChanged =
    pageOrder.length !== before.length || pageOrder.some((id, at) => id !== before[at]);
  const hasPagePayload = changedPageIds.length > 0 || deletedPageIds.length > 0;
  return {
    changedPageIds,
    deletedPageIds,
    pageOrderChanged,
    hasPagePayload,
    hasAnyPageChange: hasPagePayload || pageOrderChanged,
    themeChanged: baseline ? baseline.themeFingerprint !== themeFingerprint : false,
    nextBaseline,
  };
}

/** Pages are never changed in place, so that each is looked through once. */
const fingerprints = new WeakMap<object, string>();

/** A mark of a part's content: the same for the same content, in whatever order its fields stand. */
function fingerprintOf(part: object): string {
  const known = fingerprints.get(part);
  if (known !== undefined) return known;
  const fingerprint = JSON.stringify(part, (_key, value: unknown) =>
    isRecord(value)
      ? Object.fromEntries(Object.entries(value).toSorted(([one], [other]) => (one < other ? -1 : 1)))
      : value,
  );
  fingerprints.set(part, fingerprint);
  return fingerprint;
}
