import { useLayoutEffect } from 'react'
import type { AppSettings } from '../../../shared/settings/defaults.ts'

/**
 * Shows the page dark or light, following the system's choice while the theme says so. Until
 * the theme is known, the page stays as it was served.
 */
export function useColorTheme(theme: AppSettings['theme'] | undefined) {
  useLayoutEffect(() => {
    if (!theme) return
    const systemDark = window.matchMedia('(prefers-color-scheme: dark)')
    function apply() {
      const isDark = theme === 'dark' || (theme === 'system' && systemDark.matches)
      const page = document.documentElement
      page.classList.toggle('dark', isDark)
      // The window's title bar and frame have it.
      const chrome = getComputedStyle(page).getPropertyValue('--color-chrome')
      document.querySelector('meta[name=theme-color]')?.setAttribute('content', chrome)
    }
    apply()
    if (theme !== 'system') return
    systemDark.addEventListener('change', apply)
    return () => systemDark.removeEventListener('change', apply)
  }, [theme])
}
