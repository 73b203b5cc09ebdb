// Formulas come as parts within each other. Their bare letters would be another one: x² would be x2.

/** Of a page. Browsers often copy it without its source. */
export function formulaSource(formula: Element): string {
  return (
    written(formula.localName, Array.from(formula.children, formulaSource)) || formula.textContent
  )
}

function written(name: string, parts: readonly string[]): string {
  const [base, first, second] = parts
  if (name === 'mfrac') return `\\frac{${base}}{${first}}`
  if (name === 'msqrt') return `\\sqrt{${parts.join('')}}`
  if (name === 'mroot') return `\\sqrt[${first}]{${base}}`
  if (name === 'mover' && ACCENTS[first]) return `\\${ACCENTS[first]}{${base}}`
  if (/^m(?:sup|over)$/.test(name)) return `${base}^${group(first)}`
  if (/^m(?:sub|under)$/.test(name)) return `${base}_${group(first)}`
  if (/^m(?:subsup|underover)$/.test(name)) return `${base}_${group(first)}^${group(second)}`
  return parts.join('')
}

/** By the sign above the letter, which some programs write as one that joins it. */
const ACCENTS: Record<string, string> = {
  ...{ '¯': 'bar', '‾': 'bar', '―': 'bar', '\u0304': 'bar', '\u0305': 'bar' },
  ...{ '^': 'hat', ˆ: 'hat', '\u0302': 'hat', '~': 'tilde', '˜': 'tilde', '\u0303': 'tilde' },
  ...{ '→': 'vec', '\u20D7': 'vec', '˙': 'dot', '\u0307': 'dot', '¨': 'ddot', '\u0308': 'ddot' },
}

const group = (text = '') => (text.length > 1 ? `{${text}}` : text)

const EQUATION = /<!--\[if gte msEquation[^\]]*\]>([\s\S]*?)<!\[endif\]-->/g

/** A word processor has them in comments, in words of its own. */
export function withEquations(html: string): string {
  return html.replace(EQUATION, (_, equation: string) => {
    const open: { name: string; parts: string[] }[] = [{ name: '', parts: [] }]
    for (const [tag, name, text] of equation.matchAll(/<\/?m:(\w+)[^>]*>|<[^>]*>|([^<]+)/g)) {
      const { parts } = open.at(-1)!
      const sign = /^<m:(?:chr|begChr|endChr) m:val="(.*?)"/.exec(tag)?.[1]
      if (text?.trim() || sign !== undefined) parts.push(sign ?? text.trim())
      if (!name || tag.endsWith('/>')) continue
      if (!tag.startsWith('</')) {
        open.push({ name, parts: [] })
      } else if (open.length > 1) {
        open.pop()
        const part = writtenEquation(name, parts)
        if (part !== null) open.at(-1)!.parts.push(part)
      }
    }
    return open[0].parts.join('')
  })
}

const NAMES: Record<string, string> = { f: 'mfrac', sSup: 'msup', sSub: 'msub', sSubSup: 'msubsup' }
/** Where an equation doesn't say which. */
const USUAL_SIGNS: Record<string, string> = { naryPr: '∫', accPr: '^', barPr: '¯' }

function writtenEquation(name: string, parts: string[]): string | null {
  if (USUAL_SIGNS[name]) return parts[0] ?? USUAL_SIGNS[name]
  if (name === 'dPr') return parts.length === 2 ? parts.join('') : '()'
  if (name.endsWith('Pr')) return null // only its looks
  const [first = '', second = '', third = '', fourth = ''] = parts
  if (name === 'nary') return written('munderover', [first, second, third]) + fourth
  if (/^(?:acc|bar)$/.test(name)) return written('mover', [second, first])
  if (name === 'd') return first.slice(0, 1) + parts.slice(1).join(', ') + first.slice(1)
  if (name === 'rad') return first ? written('mroot', [second, first]) : written('msqrt', [second])
  return written(NAMES[name], parts)
}
