/** Fields that people fill in, in the questions of agents and above their own messages. */
export { FieldControl } from "./questions/fieldControl.tsx";
export { FieldBox, FieldGroupList, ProblemsShown } from "./questions/fieldGroupList.tsx";
export {
  answeredValues,
  answersAround,
  type FieldValues,
  filesIn,
  isUploading,
  problemIn,
  validateFormField,
  shownFields,
  valuesInSight,
} from "./questions/formAnswers.ts";
export { stopFormUpload } from "./questions/formUploads.ts";
export { type FormField, readFields } from "./questions/formFields.ts";
