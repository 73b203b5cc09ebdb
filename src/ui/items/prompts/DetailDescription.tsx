import { useCallback, useState } from 'react'

/** An item's description under its title; a long one scrolls, also by keyboard. */
export function DetailDescription({ text }: { text: string }) {
  const [isCut, setIsCut] = useState(false)
  // The text inside tells when it needs more lines, and the pane when it gets narrower.
  const watchHeight = useCallback((block: HTMLDivElement | null) => {
    if (!block) return
    const sizes = new ResizeObserver(() => setIsCut(block.scrollHeight > block.clientHeight))
    sizes.observe(block)
    for (const content of block.children) sizes.observe(content)
    return () => sizes.disconnect()
  }, [])

  const scrolls = isCut && { role: 'region', 'aria-label': 'Description', tabIndex: 0 }
  return (
    <div
      ref={watchHeight}
      {...scrolls}
      className="max-h-24 shrink-0 overflow-y-auto text-caption wrap-anywhere text-text-3"
    >
      <p dir="auto" className="whitespace-pre-wrap">
        {text}
      </p>
    </div>
  )
}
