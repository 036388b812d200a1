import { text } from "#src/bridge/values.ts";
import { parseResourcePointer, serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { fileNameOf } from "#src/services/paths.ts";

export type Payload = Readonly<Record<string, unknown>>;

/** The link to what an agent has made: a file of the workspace, one that is stored, or a resource of an app. */
export function linkTo(payload: Payload): string | undefined {
  const { artifact_kind: artifact } = payload;
  const own = text(payload["url"]);
  const isOwnLink = own !== undefined && parseResourcePointer(own).type !== null;
  if (artifact === "local_file" || artifact === "oss_file") {
    const id = text(payload[artifact === "local_file" ? "relative_path" : "file_id"])?.trim();
    if (!id) return isOwnLink ? own : undefined;
    return serializeSelfFormat({
      type: "file",
      id,
      hint: "kivfiles",
      meta: { title: richContentDisplayName(payload) },
    });
  }
  if (isOwnLink) return own;
  const [type, id] = [text(payload["resource_type"])?.trim(), text(payload["resource_id"])?.trim()];
  if (!type || !id) return undefined;
  return serializeSelfFormat({
    type,
    id,
    hint: text(payload["hint_carrier_app_id"]) ?? null,
    meta: { title: richContentDisplayName(payload) },
  });
}

const SHORT_ID = 12;

/** How people know it: by its name, else by the file's, else by what is said of it. */
export function richContentDisplayName(payload: Payload): string {
  const field = (name: string) => text(payload[name])?.trim() || undefined;
  const id = field("resource_id");
  const path = [field("relative_path"), id].find((value) => value && /[\\/]/.test(value));
  return (
    field("filename") ??
    field("resource_name") ??
    (path && fileNameOf(path)) ??
    field("relative_path") ??
    field("title") ??
    field("summary") ??
    (id && id.length > SHORT_ID ? `${id.slice(0, 8)}…` : (id ?? ""))
  );
}
