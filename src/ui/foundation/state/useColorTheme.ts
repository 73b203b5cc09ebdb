import { useEffect } from 'react'
import type { AppSettings } from '../../../shared/settings/defaults.ts'

/** Shows the page dark or light, following the system's choice while the theme says so. */
export function useColorTheme(theme: AppSettings['theme']) {
  useEffect(() => {
    const systemDark = window.matchMedia('(prefers-color-scheme: dark)')
    function apply() {
      const isDark = theme === 'dark' || (theme === 'system' && systemDark.matches)
      document.documentElement.classList.toggle('dark', isDark)
    }
    apply()
    if (theme !== 'system') return
    systemDark.addEventListener('change', apply)
    return () => systemDark.removeEventListener('change', apply)
  }, [theme])
}
