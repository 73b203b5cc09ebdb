/** What stays the same isn't drawn anew: somebody may have selected it, or scrolled in it. */
export function changeMarkup(shown: Element, { __html }: { __html: string }) {
  const next = document.createElement('div')
  next.innerHTML = __html
  change(shown, next)
}

function change(old: Element, next: Element) {
  const before = [...old.childNodes]
  const after = [...next.childNodes]
  let same = before.findIndex((node, index) => !after[index]?.isEqualNode(node))
  if (same === -1) same = before.length
  const [grown, now] = [before[same], after[same]]
  // Code ends with a line break, also while it is being written.
  const kept = grown instanceof Text ? grown.data.trimEnd() : ''
  if (grown instanceof Text && now instanceof Text && now.data.startsWith(kept)) {
    grown.replaceData(kept.length, grown.length, now.data.slice(kept.length))
    same += 1
  } else if (grown instanceof Element && now && grown.cloneNode().isEqualNode(now.cloneNode())) {
    change(grown, now as Element)
    same += 1
  }
  for (const node of before.slice(same)) node.remove()
  old.append(...after.slice(same))
}
