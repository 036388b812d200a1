/*
 * Chooses and draws the cover of a library tile. `Cover` picks one component by the item's type
 * and, for files, by media type, name and size. Pictures, PDFs, texts and tables fetch their
 * content through queries or a hook, while documents and field lists draw from the item itself.
 * `SignCover`, the plain icon, is where unsupported items end, as do failed PDFs, failed or blank
 * texts and pictures without a usable address. A table without rows or with a failed request shows
 * its field names instead.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { type ContextItem, type PreviewColumn, RESOURCE_CARD } from "#protocol/api/resource.ts";
import { type PreviewKind, resolvePreviewKind } from "#src/files/previewKinds.ts";
import { fetchAttachmentBuffer } from "#src/files/attachmentBuffer.ts";
import { useAttachmentBuffer } from "#src/files/useAttachmentBuffer.ts";
import { apiService } from "#src/services/api.ts";
import { choiceChipStyle } from "#src/ui/colors.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { fieldNamesOf } from "./details.ts";
import { EntryIcon } from "./entryParts.tsx";
import { itemEntry } from "./entries.ts";

/**
 * Loaded only when a deck is first drawn, so that the code for slides doesn't weigh on a library
 * without any.
 */
const DeckCover = late(() => import("#src/slides/deckCover.tsx"));

/** What a tile shows of the thing: the picture, the first words, rows or page. Else its sign. */
export function Cover({ item }: { item: ContextItem }) {
  if (item.item_type === "file") {
    // The media type is tested before the name, so a picture is recognised whatever its title ends
    // in. A missing type becomes the text "undefined", which doesn't match.
    if (PICTURES.test(String(item.metadata["file_type"]))) return <PictureCover item={item} />;
    const kind = resolvePreviewKind({ filename: item.title })?.previewKind;
    if (kind && TEXTS.includes(kind)) return <TextCover item={item} />;
    // A missing size becomes NaN, for which the comparison is false: such a PDF gets the sign and
    // isn't fetched.
    if (kind === "pdf" && Number(item.metadata["file_size"]) <= MAX_FILE_BYTES)
      return <PdfCover item={item} />;
  }
  // The check for field names also guards `FieldsCover`, which needs at least one name for its
  // columns.
  if (item.item_type === "kivdata" && fieldNamesOf(item).length > 0) return <TableCoverPreview item={item} />;
  if (item.item_type === "kivslide")
    return (
      <LateParts>
        <DeckCover id={item.resource_id} updatedAt={item.updated_at} fallback={<SignCover item={item} />} />
      </LateParts>
    );
  if (item.item_type === "kivdoc") return <DocumentCoverPreview item={item} />;
  return <SignCover item={item} />;
}

/** What every browser draws and can't act by itself. */
const PICTURES = /^image\/(png|jpe?g|gif|webp|avif|bmp)$/;
/** A larger one takes longer to fetch and draw than a tile is worth. */
const MAX_FILE_BYTES = 12_000_000;

function PictureCover({ item }: { item: ContextItem }) {
  const { id, organization_id } = item;
  const [isBroken, setBroken] = useState(false);
  // `updated_at` in the key makes a changed picture ask for a new address. The address counts as
  // fresh for ten minutes and is then asked for again at the next occasion, such as a remount.
  const { data: link } = useQuery({
    queryKey: ["library-cover", id, item.updated_at],
    queryFn: () =>
      apiService.call(ORGANIZATION.FILE_DOWNLOAD_URL(organization_id, id), {
        query: { preview_max_bytes: MAX_FILE_BYTES },
      }),
    retry: false,
    // addresses end after a while
    staleTime: 10 * 60_000,
  });
  // An answer without an address gives the sign at once; an address that the browser can't draw
  // gives it through `onError`. While the answer is awaited, `link` is undefined and the tile
  // stays empty.
  if (isBroken || (link && !link.url)) return <SignCover item={item} />;
  return link?.url ? (
    <img
      src={link.url}
      alt=""
      loading="lazy"
      decoding="async"
      draggable={false}
      onError={() => setBroken(true)}
      className="size-full object-cover dark:brightness-88"
    />
  ) : null;
}

/** How wide a PDF's cover is drawn: twice as wide as a tile is at the least, for sharp screens. */
const PDF_PX = 560;

function PdfCover({ item }: { item: ContextItem }) {
  const { resource_id: fileId } = item;
  const { data, isError } = useQuery({
    queryKey: ["pdf-cover", fileId],
    queryFn: async ({ signal }) => {
      // The file and the drawing code load side by side, since neither needs the other. If either
      // fails, the query fails and the sign is shown.
      const [file, { drawFirstPage }] = await Promise.all([
        fetchAttachmentBuffer({ url: "", fileId, signal }),
        import("#src/files/pdfCover.ts"),
      ]);
      return drawFirstPage(file, PDF_PX);
    },
    staleTime: Infinity,
    retry: false,
  });
  if (isError) return <SignCover item={item} />;
  return data ? (
    <img
      src={data}
      alt=""
      draggable={false}
      className="size-full object-cover object-top dark:brightness-88"
    />
  ) : null;
}

/** The kinds of texts whose first lines say what anybody would read. */
const TEXTS: readonly PreviewKind[] = ["txt", "md", "json", "csv"];
/** How much of a text is read for its cover: more doesn't fit. */
const SHOWN_BYTES = 800;

function TextCover({ item }: { item: ContextItem }) {
  const { data, isError } = useAttachmentBuffer({
    url: "",
    fileId: item.resource_id,
    maxBytes: SHOWN_BYTES,
  });
  // The limit counts bytes, not characters, so it may cut a character of several bytes in two. The
  // decoder isn't strict: it puts a replacement character there instead of throwing.
  const shown = data && new TextDecoder().decode(data);
  // While loading, `shown` is undefined, which is not "", so an empty block stands there rather
  // than a sign that would flash by.
  if (isError || shown?.trim() === "") return <SignCover item={item} />;
  return (
    <pre className="size-full overflow-hidden p-3 font-mono text-xs leading-4 whitespace-pre-wrap text-muted">
      {shown}
    </pre>
  );
}

function DocumentCoverPreview({ item: { title, preview } }: { item: ContextItem }) {
  return (
    <div className="size-full bg-surface p-4 text-sm">
      <p className="mb-1 truncate text-base font-semibold">{title}</p>
      <p className="line-clamp-5 text-muted">{preview}</p>
    </div>
  );
}

/** The first rows of a table: the title, and what stands behind it. */
function TableCoverPreview({ item }: { item: ContextItem }) {
  const { resource_id, updated_at } = item;
  const { data: table, isError } = useQuery({
    queryKey: ["table-cover", resource_id, updated_at],
    queryFn: async () => {
      const query = { card_type: "kivdata", resource_id };
      return (await apiService.call(RESOURCE_CARD, { query })).preview_table;
    },
    // no tile is empty while it is read anew
    placeholderData: (before) => before,
    staleTime: Infinity,
    retry: false,
  });
  if (isError || (table && table.rows.length === 0)) return <FieldsCover item={item} />;
  // Without a table yet there are no keys, so the callback that reads `table!` below isn't run and
  // the rows are drawn blank.
  const keys = table?.columns.map(({ key }) => key) ?? [];
  return (
    <div className="size-full bg-surface text-sm">
      {Array.from({ length: SHOWN_ROWS }, (_, at) => {
        // Only the first two columns are used. With three rows of data, places 3 and 4 find no
        // row, both texts become "", and two blank lines fill up the five.
        const [title = "", next = ""] = keys.map((key) => String(table!.rows[at]?.[key] ?? ""));
        return (
          <p key={at} className="flex h-7.25 items-center gap-3 border-b border-line px-3">
            <span className="min-w-0 flex-1 truncate">{title}</span>
            {next && (
              <span
                className="max-w-1/2 shrink-0 truncate rounded-control px-1.5 leading-5 text-muted"
                style={chipOf(table?.columns[1], next)}
              >
                {next}
              </span>
            )}
          </p>
        );
      })}
    </div>
  );
}

const SHOWN_ROWS = 5;

/**
 * The cell holds only text, so its choice is found by an equal label. Without a match the answer
 * is undefined and the text stands without a chip's colours.
 */
function chipOf(column: PreviewColumn | undefined, text: string) {
  const choice = column?.choices?.find(({ label }) => label === text);
  return choice && choiceChipStyle(choice);
}

/** The cover of a table: its fields, with nothing in them yet. */
function FieldsCover({ item }: { item: ContextItem }) {
  // The number of names left also sets the number of columns: seven fields give three equal
  // columns, two fields give two.
  const names = fieldNamesOf(item).slice(0, SHOWN_FIELDS);
  return (
    <div
      style={{ gridTemplateColumns: `repeat(${names.length}, minmax(0, 1fr))` }}
      className="grid size-full auto-rows-[29px] bg-surface text-sm"
    >
      {names.map((name) => (
        <span key={name} className="truncate border-b border-line bg-sunken px-3 leading-7 text-muted">
          {name}
        </span>
      ))}
    </div>
  );
}

const SHOWN_FIELDS = 3;

const SignCover = ({ item }: { item: ContextItem }) => (
  <div className="flex size-full items-center justify-center [&_span]:size-8 [&_span]:text-faint [&_svg]:size-8 [&_svg]:stroke-[1.25]">
    <EntryIcon entry={itemEntry(item)} />
  </div>
);
