import type { UpdateState } from '../../bridge/types.ts'

export function updateStatusText(state: UpdateState): string {
  switch (state.status) {
    case 'off':
      return 'This copy of Brindlewick doesn’t update itself.'
    case 'idle':
      return 'Brindlewick checks for updates by itself.'
    case 'checking':
      return 'Checking for updates…'
    case 'up-to-date':
      return 'Brindlewick is up to date.'
    case 'available':
      return `Version ${state.version} is available.`
    case 'downloading':
      return `Downloading version ${state.version} (${Math.round(state.percent)}%)…`
    case 'ready':
      if (state.problem) return state.problem
      return state.installsOnClose
        ? `Version ${state.version} is ready. It installs when you close Brindlewick, or restart now.`
        : `Version ${state.version} is ready. Restart Brindlewick to install it.`
    case 'error':
      return state.message
  }
}
