/*
 * Shows a system note as a centred line of text. SystemLine takes the note from the message's
 * metadata and has wordsOf turn it into a translated sentence; a message without a note shows its
 * own content instead. An event that wordsOf doesn't know gives empty text.
 */
import type { TFunction } from "i18next";
import { useTranslation } from "react-i18next";
import type { SystemNote } from "#protocol/api/im.ts";
import { listed } from "#src/services/phrases.ts";
import { type IMMessage } from "../model/messages.ts";

/** What the system notes in a conversation: who came, who left. */
export function SystemLine({ message }: { message: IMMessage }) {
  const { t } = useTranslation("kivchat");
  const { system } = message.metadata;
  return (
    <p className="text-center text-xs text-faint text-pretty">
      {system ? wordsOf(system, t) : message.content}
    </p>
  );
}

function wordsOf(
  { event, user_id, user_name: name, members = [], others = 0, ...note }: SystemNote,
  t: TFunction,
): string {
  const known = listed(members.map((member) => member.name));
  // With `others` above zero the names are followed by that number: 3 gives "等另外 3 人" after those
  // listed.
  const names =
    others > 0
      ? t("kivchat:systemNote.andOthers", "{{names}}等另外 {{count}} 人", { names: known, count: others })
      : known;
  // Tells joining by oneself from being added: if "u1" acts and the one member is "u1", the note
  // says joined; if that member is "u2", it says "u1" added them.
  const isAlone = members.length === 1 && members[0]!.id === user_id;
  switch (event) {
    case "created":
      return t("kivchat:systemNote.created", "{{name}} 创建了群组", { name });
    case "joined":
      return members.length === 0 || isAlone
        ? t("kivchat:systemNote.joined", "{{name}} 加入了群组", { name: names || name })
        : t("kivchat:systemNote.added", "{{name}} 添加了 {{names}}", { name, names });
    // A note without members falls back on the name of whoever acted.
    case "left":
      return t("kivchat:systemNote.left", "{{name}} 退出了群组", { name: names || name });
    case "removed":
      return t("kivchat:systemNote.removed", "{{name}} 移出了 {{names}}", { name, names });
    case "handed_over":
      return t("kivchat:systemNote.handedOver", "{{name}} 将群组转让给了 {{names}}", { name, names });
    case "renamed":
      return t("kivchat:systemNote.renamed", "{{name}} 将群组更名为「{{title}}」", {
        name,
        title: note.name,
      });
    case "picture":
      return t("kivchat:systemNote.picture", "{{name}} 更换了群组头像", { name });
    default:
      return "";
  }
}
