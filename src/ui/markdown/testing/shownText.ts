/** What somebody reads in rendered text, with the marks and numbers of its lists. */
export function shownText(html: string): string {
  /** The number of the last entry; null without numbers. */
  const lists: (number | null)[] = []
  return html
    .replace(/<!--[\s\S]*?-->|<(script|iframe)[\s\S]*?<\/\1>/g, '')
    .replace(/<(\/?)(\w+)([^<>]*)>/g, (_, slash, name, attributes) => {
      const given = /(?:value|start)="(\d+)"/.exec(attributes)?.[1]
      if (slash) {
        if (/^[ou]l$/.test(name)) lists.pop()
      } else if (/^[ou]l$/.test(name)) {
        lists.push(name === 'ol' ? Number(given ?? 1) - 1 : null)
      } else if (name === 'li') {
        const last = lists.pop() ?? null
        lists.push(last === null ? null : Number(given ?? last + 1))
        return last === null ? '- ' : `${lists.at(-1)}. `
      }
      if (name === 'hr') return '---'
      return INLINE.test(name) ? '' : '\n'
    })
    .replace(/&(lt|gt|quot|amp|#39);/g, (_, name: string) => SIGNS[name])
}

const INLINE = /^(?:a|b|code|del|em|i|kbd|span|strong|su[bp]|u)$/

const SIGNS: Record<string, string> = { lt: '<', gt: '>', quot: '"', amp: '&', '#39': "'" }
