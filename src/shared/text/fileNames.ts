/** Disks take names of up to 255 bytes, of which endings, dates and the like need some. */
const MAX_BYTES = 200

/** Cuts the end off, between two characters; most scripts need two or three bytes for each. */
export function cutFileName(name: string): string {
  const encoder = new TextEncoder()
  let room = MAX_BYTES
  let end = 0
  for (const character of name) {
    room -= encoder.encode(character).length
    if (room < 0) break
    end += character.length
  }
  return name.slice(0, end)
}

/** The letters and digits of a name, in any script, to stand within a file's name. */
export function fileNamePart(name: string): string {
  return cutFileName(name.replace(/[^\p{L}\p{M}\p{N}_ -]/gu, '').trim())
}
