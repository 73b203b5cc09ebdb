/**
 * The theme that the person has chosen, in the pages as they are served: the page learns it only
 * from the settings, and until then the window would show the other one.
 */

import type { AppSettings } from '../../shared/settings/defaults.ts'

export type Theme = AppSettings['theme']

export const LIGHT = '#f5f7f6'
export const DARK = '#101312'

/** Where a page finds the script that follows the system's choice. */
export const SYSTEM_THEME_SCRIPT = '/system-theme.js'

/** `html` says for itself how it looks in light. The title bar has the page's `theme-color`. */
export function inTheme(html: string, theme: Theme): string {
  if (theme === 'light') return html
  if (theme === 'system') {
    return html.replace('</title>', `</title>\n<script src="${SYSTEM_THEME_SCRIPT}"></script>`)
  }
  return html.replace('<html', '<html class="dark"').replace(LIGHT, DARK)
}

/** Runs before anything of the page is drawn. */
export const FOLLOW_SYSTEM_THEME = `if (matchMedia('(prefers-color-scheme: dark)').matches) {
  document.documentElement.classList.add('dark')
  document.querySelector('meta[name=theme-color]').content = '${DARK}'
}
`
