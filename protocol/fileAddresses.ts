/**
 * What makes an address of the id and the name of any file that one resource has. Whoever may read all of them needs
 * no signature for each, and threads and pages can write addresses that know no secret.
 */
export interface FileAddresses {
  start: string;
  end: string;
}

export const addressIn = ({ start, end }: FileAddresses, id: string, name: string) =>
  `${start}${id}/${encodeURIComponent(name)}${end}`;
