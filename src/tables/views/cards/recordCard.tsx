/*
 * Draws one record as a card: an optional cover, a title that is also the opening button, a line
 * of description, and a list of the fields that hold something. The scene brings the layout and
 * the words shared by the cards of a view, so a card works out only what depends on its own
 * record. The cover and each value go to smaller components below. CardValue is exported as well
 * and needs less than a whole scene.
 */
import { ImageIcon } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { AttachmentReference, CellValue, TableField, TableRecord } from "#protocol/tables/model.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import { CellValueContent } from "#src/tables/data/cellValueContent.tsx";
import { listOf } from "#src/tables/data/listValues.ts";
import { useTableSurface } from "#src/tables/data/scope.tsx";
import { AttachmentThumbnail, pictureAmong } from "#src/tables/records/attachmentThumbnail.tsx";
import { RecordCommentCountBadge } from "#src/tables/records/commentCounts.tsx";
import { openRecord } from "#src/tables/records/openRecord.ts";
import { MemberAvatar } from "#src/ui/avatar.tsx";
import { cx } from "#src/ui/className.ts";
import { getRecordTitle } from "./cardLayout.ts";
import type { CardScene } from "./useCardScene.ts";

export interface RecordCardProps extends ComponentProps<"article"> {
  record: TableRecord;
  /**
   * Built once for the view and handed down; a new object here makes cards draw again.
   */
  scene: CardScene;
  /** The button by which the card opens. */
  handle?: ComponentProps<"button">;
  /**
   * Goes to the cover alone and replaces its default height of h-40, while className goes to the
   * article.
   */
  coverClassName?: string;
}

/** A record with its title and the chosen fields. A press anywhere opens it. */
export function RecordCard({ record, scene, handle, coverClassName, className, ...rest }: RecordCardProps) {
  const { t } = useTranslation("table");
  const surface = useTableSurface();
  const { layout, words } = scene;
  const { cover, description, facts, titles, showsId } = layout;
  // The first title field that gives a text for this record wins. With titles A and B and nothing
  // in A, B becomes the title, and B is then the one left out of the facts below.
  const titled = titles.find((field) => getRecordTitle(record, [field], words));
  // Undefined when no field gives a text, which the fallback in the button relies on: it shows the
  // record's id or the words for an untitled record.
  const title = titled && getRecordTitle(record, [titled], words);
  const about = description && getRecordTitle(record, [description], words);
  // the one that serves as the title doesn't stand there twice
  const shown = facts.filter(({ id, field_type }) => {
    const value = record.fields[id];
    // Fields without a value take no line. A rating of 0 counts as no rating, but a 0 in a field
    // of another type is still shown.
    return id !== titled?.id && !isEmptyValue(value) && !(field_type === "rating" && value === 0);
  });
  // The article is the positioned ancestor of the button's after layer, so that layer covers the
  // whole card and a press anywhere lands on the button. Making a box between them relative would
  // shrink that area. The handle is spread after the button's own props, so an onClick in it
  // replaces the opening of the record, while its className gives way to the one set here.
  return (
    <article
      {...rest}
      className={cx(
        "relative overflow-hidden rounded-card border border-line bg-raised has-[[data-open-record]:focus-visible]:outline-2 has-[[data-open-record]:focus-visible]:outline-ring",
        className,
      )}
    >
      {cover && <Cover record={record} field={cover} className={coverClassName} />}
      <div
        className={cx(
          "flex flex-col gap-1 p-2",
          // what stands last gives way to the sign of comments
          "in-[article:has([data-comments])]:[&_dd:last-of-type]:pr-9 in-[article:has([data-comments])]:[&>:last-child:not(dl)]:pr-9",
        )}
      >
        <button
          type="button"
          data-open-record
          // Orca leaves the arrow keys, by which people carry the card, only to buttons that open something
          aria-haspopup="dialog"
          onClick={() => openRecord(surface, record.id)}
          {...handle}
          className={cx(
            "line-clamp-2 text-left font-semibold break-words outline-none after:absolute after:inset-0",
            !title && "text-muted",
          )}
        >
          {title ?? (showsId ? record.id : t("cell.untitledRecord", "未命名记录"))}
        </button>
        {about && <p className="line-clamp-3 text-sm break-words text-muted">{about}</p>}
        {shown.length > 0 && (
          <dl className="grid grid-cols-[fit-content(40%)_minmax(0,1fr)] gap-x-2 gap-y-1 text-sm">
            {shown.map((field) => (
              <Fact key={field.id} name={field.name}>
                <CardValue field={field} value={record.fields[field.id]} scene={scene} />
              </Fact>
            ))}
          </dl>
        )}
      </div>
      {!surface.session.parentDocumentId && (
        <RecordCommentCountBadge
          recordId={record.id}
          className="absolute right-1.5 bottom-1.5 z-1 bg-raised"
        />
      )}
    </article>
  );
}

/**
 * Links inside a value are raised by z-1 above the button's layer that covers the card; without
 * that a press on a link would open the record instead.
 */
function Fact({ name, children }: { name: string; children: ReactNode }) {
  return (
    <>
      <dt className="min-w-10 truncate text-xs leading-5 text-faint" title={name}>
        {name}
      </dt>
      <dd className="min-w-0 leading-5 [&_a]:relative [&_a]:z-1">{children}</dd>
    </>
  );
}

interface CardValueProps {
  field: TableField;
  value: CellValue | null | undefined;
  /**
   * Only these two parts of a scene are needed, so a caller without a layout can draw a value too.
   */
  scene: Pick<CardScene, "words" | "people">;
}

/** A cell in one line; people with their pictures. */
export function CardValue({ field, value, scene: { words, people } }: CardValueProps) {
  // Empty people fields take this way too, so the code below has at least a value to make a list
  // from.
  if (classOfField(field.field_type) !== "user" || isEmptyValue(value))
    return <CellValueContent field={field} value={value} words={words} isSingleLine />;
  // A single person or several become one list here. One id gives a picture with the name beside
  // it, two or more give pictures only.
  const ids = listOf(value).map(String);
  // Falls back step by step: the known name, then the general words for an unknown person, then
  // the bare id.
  const nameOf = (id: string) => words.userDisplayNameById?.[id] ?? words.unknownPerson ?? id;
  return (
    <span className="flex min-w-0 items-center gap-1">
      {ids.map((id) => (
        <MemberAvatar
          key={id}
          size="sm"
          decorative={ids.length === 1}
          user={{ id, name: nameOf(id), avatarUrl: people.get(id)?.avatarUrl ?? null }}
        />
      ))}
      {ids.length === 1 && <span className="truncate">{nameOf(ids[0]!)}</span>}
    </span>
  );
}

interface CoverProps {
  record: TableRecord;
  field: TableField;
  className: string | undefined;
}

function Cover({ record, field, className }: CoverProps) {
  const { session } = useTableSurface();
  // An empty cell or one without a picture leaves no file, and the plain icon stands in the cover.
  // The same icon is the thumbnail's fallback.
  const file = pictureAmong(listOf(record.fields[field.id]) as readonly AttachmentReference[]);
  const none = <ImageIcon size={24} strokeWidth={1.5} aria-hidden />;
  return (
    <div className={cx("flex w-full items-center justify-center bg-sunken text-faint", className ?? "h-40")}>
      {file ? (
        <AttachmentThumbnail
          key={file.reference_id}
          isLarge
          file={file}
          place={{ tableId: session.tableId, fieldId: field.id }}
          fallback={none}
        />
      ) : (
        none
      )}
    </div>
  );
}
