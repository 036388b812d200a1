/** Fields that people fill in, in the questions of agents and above their own messages. */
export { FieldControl } from "./questions/fieldControl.tsx";
export { FieldBox, FieldList, ProblemsShown } from "./questions/fieldList.tsx";
export {
  answeredValues,
  answersAround,
  type FieldValues,
  filesIn,
  isUploading,
  problemIn,
  problemWith,
  shownFields,
  valuesInSight,
} from "./questions/formAnswers.ts";
export { type FormField, readFields } from "./questions/formFields.ts";
