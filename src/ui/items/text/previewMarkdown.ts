import { sealValue } from '../../../shared/markdown/resolveMarkdown.ts'
import { sealedSlot } from '../../../shared/markdown/sealedText.ts'
import { readingKey } from '../../../shared/text/readingKey.ts'
import {
  fillTemplate,
  type ResolvedText,
  runtimePlaceholder,
} from '../../../shared/text/variables.ts'

/** A text for its preview: what is asked each time shows its default, or stands out as a slot. */
export function previewMarkdown(resolved: ResolvedText): string {
  const { text, template } = resolved.preview ?? resolved
  if (!template) return text
  const variables = new Map(
    resolved.runtime.map((variable) => [readingKey(variable.name), variable]),
  )
  return fillTemplate(template, (name) => {
    const variable = variables.get(readingKey(name))
    if (typeof variable?.default === 'string') return sealValue(variable.default)
    return sealedSlot(runtimePlaceholder(variable?.name ?? name))
  })
}
