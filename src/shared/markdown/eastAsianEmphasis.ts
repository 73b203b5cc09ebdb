// Markdown has bold text end behind punctuation only where a space follows. Chinese, Japanese and
// Korean have none there, so that **重点：**内容 would keep its stars.

import type { MarkdownIt } from 'markdown-it'

const EAST_ASIAN =
  /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Bopo}\u3000-\u303f\uff00-\uffef]/u
const BEGINS = /[\p{Ps}\p{Pi}]/u
const ENDS = /[\p{Pe}\p{Pf}、。，．：；！？…]/u

export function isEastAsian(character: string): boolean {
  return EAST_ASIAN.test(character)
}

export function allowEastAsianEmphasis({ inline }: MarkdownIt): void {
  inline.State = class extends inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const found = super.scanDelims(start, canSplitWord)
      if (!canSplitWord || (found.can_open && found.can_close)) return found
      const end = start + found.length
      const before = /\S?$/u.exec(this.src.slice(Math.max(start - 2, 0), start))![0]
      const after = /^\S?/u.exec(this.src.slice(end, end + 2))![0]
      if (!before || !after || !(isEastAsian(before) || isEastAsian(after))) return found
      return {
        ...found,
        can_open: found.can_open || !ENDS.test(after),
        can_close: found.can_close || !BEGINS.test(before),
      }
    }
  }
}
