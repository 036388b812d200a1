/** A name that is free: "Date", or "Date 2", "Date 3" … where that is taken. */
export function freeName(base: string, named: readonly { name: string }[]): string {
  const taken = new Set(named.map(({ name }) => name));
  let name = base;
  for (let number = 2; taken.has(name); number++) name = `${base} ${number}`;
  return name;
}
