type FormController<Name extends string> = Record<Name, string> & {
  fieldErrors: Partial<Record<Name, string>>;
  firstFieldError: string;
  setField: (name: Name, typed: string) => void;
};

/** What a field takes from its form. Only the first error is put in words; the other fields are just marked. */
export function fieldOf<Name extends string>(form: FormController<Name>, name: Name) {
  const error = form.fieldErrors[name];
  return {
    name,
    value: form[name],
    onValueChange: (typed: string) => form.setField(name, typed),
    invalid: Boolean(error),
    error: error === form.firstFieldError ? error : undefined,
  };
}
