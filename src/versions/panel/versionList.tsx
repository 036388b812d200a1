/*
 * Turns a flat array of versions into rows for a virtual list, with a heading wherever the section
 * changes, and draws each version through VersionEntry. Selection and changes belong to the
 * caller; this code only binds the callbacks to the row's version.
 */
import { useTranslation } from "react-i18next";
import type { UpdateVersionRequest, VersionRecord } from "#protocol/api/version.ts";
import { VirtualList } from "#src/ui/virtualList.tsx";
import type { ReactNode } from "react";
import type { VersionPanelLabels } from "../versionLabels.ts";
import { formatVersionSectionLabel } from "../versionTimes.ts";
import { VersionEntry } from "./versionEntry.tsx";

interface VersionListProps {
  versions: readonly VersionRecord[];
  selectedId: string | undefined;
  onSelect: (version: VersionRecord) => void;
  /** Changes a version; left out where nothing can be changed. */
  onChange?: ((version: VersionRecord, changes: UpdateVersionRequest) => Promise<void>) | undefined;
  labels: VersionPanelLabels;
  after?: ReactNode;
}

/**
 * The two kinds are told apart by whether "version" is in the row, which decides key, height and
 * what is drawn.
 */
type Row = { heading: string } | { version: VersionRecord; isFirst: boolean; isLast: boolean };

/** Newest first, by days; the pinned ones stand above all. */
export function VersionList({ versions, selectedId, onSelect, onChange, labels, after }: VersionListProps) {
  const { i18n } = useTranslation();
  const sectionOf = ({ is_pinned, created_at }: VersionRecord) =>
    is_pinned ? labels.pinnedVersions : formatVersionSectionLabel(created_at, i18n.language, labels);
  // Nothing is sorted here: sections come from comparing neighbours, so versions must arrive with
  // each section in one piece. Otherwise a heading would appear twice, with the same key both
  // times. For one pinned version, two of today and one of yesterday this gives 3 headings and 4
  // versions, 7 rows, with heights of 3 × 32 + 4 × 50 = 296.
  const rows = versions.flatMap((version, index): Row[] => {
    const section = sectionOf(version);
    const isFirst = index === 0 || sectionOf(versions[index - 1]!) !== section;
    const isLast = index === versions.length - 1 || sectionOf(versions[index + 1]!) !== section;
    return [...(isFirst ? [{ heading: section }] : []), { version, isFirst, isLast }];
  });
  // The heights are given by kind of row, so check them when the layout of VersionEntry or the
  // heading changes. A missing onChange is passed on as undefined, not wrapped in a function,
  // because VersionEntry shows its buttons by its presence.
  return (
    <VirtualList
      items={rows}
      keyOf={(row) => ("version" in row ? row.version.id : `heading ${row.heading}`)}
      rowHeight={(row) => ("version" in row ? 50 : 32)}
      className="flex-1 px-2 pb-2"
      aria-label={labels.title}
      role="list"
      after={after}
    >
      {(row) =>
        "version" in row ? (
          <VersionEntry
            {...row}
            labels={labels}
            isSelected={row.version.id === selectedId}
            onSelect={() => onSelect(row.version)}
            onChange={onChange && ((changes) => onChange(row.version, changes))}
          />
        ) : (
          <h3 className="px-2 pt-3 pb-1 text-xs font-semibold text-muted">{row.heading}</h3>
        )
      }
    </VirtualList>
  );
}
