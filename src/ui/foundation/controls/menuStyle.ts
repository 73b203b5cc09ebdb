// The look that menus, selects and popovers share.

export const PANEL =
  'z-50 rounded-card border border-line bg-raised shadow-menu outline-none data-[state=closed]:animate-menu-out data-[state=open]:animate-menu-in'

export const MENU = `${PANEL} overflow-x-hidden p-[3px]`

export const MENU_ROW =
  'relative flex min-h-7 cursor-default items-center gap-1.5 rounded-row px-2 py-1 outline-none select-none data-disabled:pointer-events-none data-disabled:opacity-50 data-highlighted:bg-press data-[state=open]:bg-press [&_.lucide]:text-text-3'

/** Room at the left for a check mark, so that rows with and without one line up. */
export const CHECK_SLOT = 'pl-7.5'
export const CHECK_MARK = 'absolute left-2 size-3.5'
