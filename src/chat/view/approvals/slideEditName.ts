/*
 * Words one proposed slide edit in the language of the t handed in, with its slide's number in
 * front if it has one.
 */
import type { TFunction } from "i18next";
import type { ProposedEdit } from "./proposedSlides.ts";

/** What an edit does to a presentation, and to which slide. */
export function slideEditName({ op, page }: Pick<ProposedEdit, "op" | "page">, t: TFunction<"chat">): string {
  const ops: Record<string, string> = {
    add_page: t("approval.slideEdit.addPage", "新幻灯片"),
    change_page: t("approval.slideEdit.changePage", "修改幻灯片"),
    move_page: t("approval.slideEdit.movePage", "移动幻灯片"),
    delete_page: t("approval.slideEdit.deletePage", "删除幻灯片"),
    add_element: t("approval.slideEdit.addElement", "添加元素"),
    change_element: t("approval.slideEdit.changeElement", "修改元素"),
    delete_element: t("approval.slideEdit.deleteElement", "删除元素"),
  };
  // Only undefined leaves the slide out, so page 0 would still show; page 3 gives the slide's
  // label, " · " and the operation.
  return page === undefined ? ops[op]! : `${t("approval.field.slide", { number: page })} · ${ops[op]}`;
}
