/**
 * File names in a zip that are no UTF-8. They stand in the encoding of the packer's computer, and
 * nothing in the zip tells which one that is.
 */
import { zipPath } from '../../../shared/skills/readZip.ts'
import { skillLinkedPaths } from '../../../shared/skills/skillFiles.ts'

type NameReader = (name: Uint8Array) => string

const ENCODINGS = [
  ...['shift_jis', 'gb18030', 'big5', 'euc-kr', 'ibm866', 'windows-1250', 'windows-1251'],
  ...['windows-1252', 'windows-1253', 'windows-1254', 'windows-1255', 'windows-1256'],
  ...['windows-1258', 'windows-874', 'macintosh'],
]

/** From 128 on, the signs of DOS in western Europe: Windows still packs names in them there. */
const DOS_SIGNS =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■\u00a0'

const readDosName: NameReader = (name) =>
  Array.from(name, (byte) => DOS_SIGNS[byte - 128] ?? String.fromCharCode(byte)).join('')

/**
 * The encoding that gives names to which SKILL.md links, or at least the letters that it uses.
 * Null when none does.
 */
export function findNameReader(names: readonly Uint8Array[], skillMd: string): NameReader | null {
  const readers = [
    readDosName,
    ...ENCODINGS.map((encoding): NameReader => {
      const decoder = new TextDecoder(encoding, { fatal: true })
      return (name) => decoder.decode(name)
    }),
  ]
  const letters = new Set(skillMd.normalize('NFC').toLowerCase())
  let best: { reader: NameReader | null; score: number } = { reader: null, score: 0 }
  for (const reader of readers) {
    const score = scoreOf(reader, names, skillMd, letters)
    if (score > best.score) best = { reader, score }
  }
  return best.reader
}

function scoreOf(
  reader: NameReader,
  names: readonly Uint8Array[],
  skillMd: string,
  letters: ReadonlySet<string>,
): number {
  try {
    const paths = names.map((name) => zipPath(reader(name)))
    // The Skill's own folder may stand before a path.
    const linkable = paths.flatMap((path) => [path, path.slice(path.indexOf('/') + 1)])
    const foreign = new Set(
      paths
        .join('')
        .toLowerCase()
        .replace(/[\0-\x7f]/g, ''),
    )
    return skillLinkedPaths(skillMd, linkable).size * 1000 + foreign.intersection(letters).size
  } catch {
    return 0 // some name can't be of this encoding
  }
}
