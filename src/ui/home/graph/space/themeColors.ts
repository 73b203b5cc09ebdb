import { useMemo, useSyncExternalStore } from 'react'

/** What is drawn without style sheets, in the colours of the theme. */
export interface ThemeColors {
  node: string
  card: string
  text: string
  line: string
}

const PROPERTIES = {
  node: '--color-accent',
  card: '--color-card',
  text: '--color-text',
  line: '--color-text-3',
} as const satisfies Record<keyof ThemeColors, string>

/** Follows the theme. */
export function useThemeColors(): ThemeColors {
  const colors = useSyncExternalStore(watchTheme, readThemeColors)
  return useMemo(() => JSON.parse(colors), [colors])
}

function watchTheme(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange)
  observer.observe(document.documentElement, { attributeFilter: ['class'] })
  const contrast = matchMedia('(forced-colors: active)')
  contrast.addEventListener('change', onChange)
  return () => {
    observer.disconnect()
    contrast.removeEventListener('change', onChange)
  }
}

const painter = new OffscreenCanvas(1, 1).getContext('2d')!

/** As text, which is the same while the colours are. */
function readThemeColors(): string {
  const style = getComputedStyle(document.documentElement)
  const colors = Object.entries(PROPERTIES).map(([name, property]) => {
    // Only the browser knows the colours that a high-contrast theme names.
    painter.fillStyle = style.getPropertyValue(property).trim()
    return [name, painter.fillStyle]
  })
  return JSON.stringify(Object.fromEntries(colors))
}
