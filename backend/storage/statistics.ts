/*
 * Adds up what an organisation's confirmed files take and splits it by module, kind of content and
 * member. One query groups the rows, and the total and every split are computed from those same
 * groups in memory. Sums that took long to count are kept per organisation for a while, whereas
 * allowance, disk room and large files are asked for on each call. The viewer decides only whether
 * members are listed and which large files carry a name.
 */
import type {
  FileKind,
  LargeFile,
  StorageModule,
  StorageShare,
  StorageStatistics,
} from "#protocol/api/storage.ts";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { ResourceType } from "#protocol/api/resource.ts";
import { allowancesOf } from "../billing/allowance.ts";
import type { Backend } from "../core/backend.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { type Disk, roomOn } from "./limits.ts";
import type { FileRow } from "./schema.ts";

const MOST_MEMBERS = 20;
const MOST_LARGE_FILES = 10;
const LARGE_BYTES = 1024 * 1024;

/** How long sums are good that took long to count. */
const KEPT_MS = 60_000;
/**
 * Counts quicker than this many milliseconds aren't kept, so smaller organisations see a new file
 * at once.
 */
const LONG_MS = 20;

/**
 * One row of the grouped query: the files of one user that share place and content type. Three
 * PNGs of 2 MB from one person in one place make a single Sum with 6 MB and 3 files.
 */
interface Sum {
  /** The context of files that belong to something, else what their uploader named. */
  place: string | null;
  content_type: string;
  user_id: string;
  bytes: number;
  files: number;
}

interface Viewer {
  userId: string;
  role: OrganizationRole;
}

/** What fills an organisation's storage. */
export function createStatistics(
  backend: Backend,
  disk: () => Disk,
  mayRead: (userId: string, file: FileRow) => boolean,
) {
  const { db, now, resources } = backend;
  const kept = new Map<string, { sums: Sum[]; until: number }>();

  return (organizationId: string, { userId, role }: Viewer): StorageStatistics => {
    const sums = sumsOf(organizationId);
    const seesMembers = role === "owner" || role === "admin";
    const total = totalOf(sums);
    // A plan without a limit counts as Infinity, so the disk alone decides disk_free. With 10 GB
    // allowed and 12 GB used, the remainder of -2 GB becomes 0.
    const { storage_bytes } = allowancesOf(backend, organizationId);
    return {
      ...total,
      disk_free: Math.min(roomOn(disk()), Math.max(0, (storage_bytes ?? Infinity) - total.used)),
      by_module: grouped(sums, ({ place }) => moduleOf(place)).map(([module, share]) => ({
        module,
        ...share,
      })),
      by_type: grouped(sums, ({ content_type }) => kindOf(content_type)).map(([type, share]) => ({
        type,
        ...share,
      })),
      by_member: seesMembers ? membersIn(organizationId, sums) : [],
      large_files: largeFiles(organizationId, userId),
    };
  };

  function sumsOf(organizationId: string): Sum[] {
    const known = kept.get(organizationId);
    if (known && known.until > now()) return known.sums;
    const begin = performance.now();
    const sums = db.all<Sum>`SELECT iif(claimed_at IS NULL, module, context_type) AS place, content_type, user_id,
        sum(size) AS bytes, count(*) AS files
      FROM files WHERE organization_id = ${organizationId} AND confirmed_at IS NOT NULL
      GROUP BY place, content_type, user_id`;
    // The query's duration is measured in real time, but the expiry follows the backend's own
    // clock, the one that is compared above.
    if (performance.now() - begin > LONG_MS) kept.set(organizationId, { sums, until: now() + KEPT_MS });
    else kept.delete(organizationId);
    return sums;
  }

  function membersIn(organizationId: string, sums: Sum[]) {
    // The groups come sorted, so the cut keeps those who store the most, and profiles are read for
    // them alone. Whoever has no profile here keeps their share, with an empty name.
    const most = grouped(sums, ({ user_id }) => user_id).slice(0, MOST_MEMBERS);
    const people = profilesIn(
      db,
      organizationId,
      most.map(([id]) => id),
    );
    return most.map(([id, share]) => {
      const { nickname = "", avatar = "" } = people.find((person) => person.id === id) ?? {};
      return { user_id: id, display_name: nickname, avatar, ...share };
    });
  }

  /** What somebody else keeps for themselves has no name here. */
  function largeFiles(organizationId: string, userId: string): LargeFile[] {
    // The limit applies before mayRead, so files the viewer may not read still take up places in
    // the list. The id settles the order among files of equal size.
    return db.all<FileRow>`SELECT * FROM files WHERE organization_id = ${organizationId} AND size >= ${LARGE_BYTES}
        AND confirmed_at IS NOT NULL ORDER BY size DESC, id LIMIT ${MOST_LARGE_FILES}`.map((file) => {
      const { id, size, content_type, context_id, claimed_at } = file;
      // A context that was never claimed is only the uploader's word and leads to no resource.
      // Neither does a claimed one without an entry in RESOURCES, such as "im-picture".
      const resourceType = claimed_at ? RESOURCES[file.context_type!] : undefined;
      const facts = resourceType && resources.facts(resourceType, context_id!);
      return {
        id,
        type: kindOf(content_type),
        bytes: size,
        ...(mayRead(userId, file) && {
          name: file.name,
          ...(facts &&
            !facts.trashed_at && { resource: { type: resourceType!, id: context_id!, title: facts.title } }),
        }),
      };
    });
  }
}

/** The type of resource to which a file belongs, by its context. */
const RESOURCES: Partial<Record<string, ResourceType>> = {
  document: "kivdoc",
  table: "kivdata",
  slide: "kivslide",
  file: "file",
};

/**
 * The keys mix contexts, such as "table", with module names, such as "kivdata", because a place
 * can be either.
 */
const MODULES: Partial<Record<string, StorageModule>> = {
  document: "kivdoc",
  kivdoc: "kivdoc",
  table: "kivdata",
  form: "kivdata",
  kivdata: "kivdata",
  slide: "kivslide",
  slides: "kivslide",
  kivslide: "kivslide",
  site: "kivsite",
  kivsite: "kivsite",
  file: "files",
  files: "files",
  chat: "chat",
  kivchat: "chat",
  im: "chat",
  "im-picture": "chat",
  task_file: "chat",
};

/**
 * A place can be whatever word an uploader sent. Without hasOwn, "constructor" would find the
 * function that every plain object inherits.
 */
const moduleOf = (place: string | null): StorageModule =>
  (place && Object.hasOwn(MODULES, place) && MODULES[place]) || "other";

/**
 * Pictures, video and audio go by the part before the slash, the rest by words anywhere in the
 * type: "application/vnd.ms-excel" is a document through "excel", "application/json" is other.
 */
function kindOf(contentType: string): FileKind {
  const [family] = contentType.split("/");
  if (family === "image" || family === "video" || family === "audio") return family;
  if (/zip|compressed|x-(7z|rar|tar|bzip|xz)|vnd\.rar/.test(contentType)) return "archive";
  return /^text\/|pdf|word|document|sheet|excel|presentation|powerpoint|rtf|epub/.test(contentType)
    ? "document"
    : "other";
}

/** The largest first. */
function grouped<Key extends string>(sums: Sum[], keyOf: (sum: Sum) => Key): [Key, StorageShare][] {
  return [...Map.groupBy(sums, keyOf)]
    .map(([key, of]): [Key, StorageShare] => [key, totalOf(of)])
    .sort(([, one], [, other]) => other.used - one.used);
}

/**
 * An organisation without files gets 0 for both, since the sums start from 0.
 */
const totalOf = (sums: Sum[]): StorageShare => ({
  used: sums.reduce((total, { bytes }) => total + bytes, 0),
  file_count: sums.reduce((total, { files }) => total + files, 0),
});
