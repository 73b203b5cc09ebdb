/** How a table and an index are written down. */

export type Table = {
  name: string
  /** Column definitions by the version that brought them; the lowest made the table. */
  columns: Readonly<Record<number, readonly string[]>>
  /** Where the key has several columns. */
  primaryKey?: string
}

export type Index = {
  name: string
  since: number
  /** Table, columns and condition, as SQL writes them. */
  on: string
  unique?: true
}
