export type PackCounts = { blocks: number; prompts: number; variables: number }

/** A pack that comes with the application, beside what the library has of it. */
export type ListedPack = PackCounts & {
  id: string
  name: string
  description: string
  version: number
  /** Null when it was never added. */
  addedVersion: number | null
  state: 'none' | 'some' | 'all'
  toCreate: PackCounts
  toRestore: PackCounts
}

export type AddedPack = {
  id: string
  name: string
  version: number
  added: PackCounts
  /** Brought back from the archive. */
  restored: PackCounts
  present: PackCounts
}
