/**
 * Many names have themselves as their title, for where they are cut off. Where one can be read whole,
 * the browser would only lay that over the name below it.
 */
export function showOnlyCutNames() {
  addEventListener(
    'pointerover',
    ({ target }) => {
      const named = target instanceof Element ? target.closest<HTMLElement>('[title]') : null
      const name = named?.title
      if (!name || !named.textContent.includes(name)) return
      if ([named, ...named.querySelectorAll('*')].some(isCut)) return
      named.title = ''
      named.addEventListener(
        'pointerleave',
        () => {
          // It may have got another one meanwhile.
          named.title ||= name
        },
        { once: true },
      )
    },
    { capture: true, passive: true },
  )
}

function isCut({ scrollWidth, clientWidth, scrollHeight, clientHeight }: Element): boolean {
  return clientWidth > 0 && (scrollWidth > clientWidth || scrollHeight > clientHeight)
}
