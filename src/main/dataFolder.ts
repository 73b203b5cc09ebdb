/** The folder of this back end's database, keys, logs and attachments: set once, before anything reads it. */

let folder: string | null = null

export function setDataFolder(path: string) {
  folder = path
}

export function dataFolder(): string {
  if (folder === null) throw new Error('The data folder has not been set')
  return folder
}
