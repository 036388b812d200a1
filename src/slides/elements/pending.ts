/** What is still being drawn, for whoever takes a picture of a page. */
const pending = new Set<Promise<unknown>>();

export function keepPending<Result>(work: Promise<Result>): Promise<Result> {
  pending.add(work);
  const end = () => void pending.delete(work);
  work.then(end, end);
  return work;
}

/** How long drawing may take, longer than pictures are waited for: see `usePicture`. */
const LONGEST_MS = 12_000;

/** Charts, formulas, pictures and fonts are there, or won't come. */
export async function whenDrawn(): Promise<void> {
  const late = new Promise<void>((resolve) => setTimeout(resolve, LONGEST_MS));
  await Promise.race([late, allDrawn()]);
}

async function allDrawn(): Promise<void> {
  await frame();
  while (pending.size > 0) {
    await Promise.allSettled(pending);
    // what has come is drawn, and may need more
    await frame();
  }
  await Promise.allSettled([...document.images].map((picture) => picture.decode()));
  await document.fonts.ready;
  await frame();
}

const frame = () => new Promise<void>((resolve) => setTimeout(resolve));
