import { type ReactNode, useId } from 'react'

/** Some of a widget's options under a heading. */
export function OptionGroup({ title, children }: { title: string; children: ReactNode }) {
  const titleId = useId()
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't have our heading
    <div role="group" aria-labelledby={titleId}>
      <h3 id={titleId} className="mb-1 text-caption font-strong">
        {title}
      </h3>
      {children}
    </div>
  )
}
