import { sealedSlot } from '../../../shared/markdown/sealedText.ts'
import {
  fillTemplate,
  type ResolvedText,
  runtimePlaceholder,
} from '../../../shared/text/variables.ts'

/** A text for its preview: what is asked each time shows its default, or stands out as a slot. */
export function previewMarkdown({ text, template, runtime }: ResolvedText): string {
  if (!template) return text
  const variables = new Map(runtime.map((variable) => [variable.name.toLowerCase(), variable]))
  return fillTemplate(template, (name) => {
    const variable = variables.get(name.toLowerCase())
    return variable?.default ?? sealedSlot(runtimePlaceholder(variable?.name ?? name))
  })
}
